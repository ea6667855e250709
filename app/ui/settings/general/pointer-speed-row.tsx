import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { Select } from '../../controls/select/select.tsx';
import { pcText } from '../../foundation/pc-text.ts';
import { saveSettings } from '../save-settings.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';

const speeds = [
  { value: 'default', label: 'Default' },
  { value: '0.5', label: 'Fast' },
  { value: '0.7', label: 'Quick' },
  { value: '1', label: 'Like you' },
  { value: '1.5', label: 'Slow' },
];

/** `toPc` begins the hint for somebody who is not at the PC. */
export function PointerSpeedRow({ pace, toPc }: { pace?: number; toPc: string }) {
  const editable = canEditSettings();
  const chosen = String(pace ?? 'default');
  const custom = speeds.some(({ value }) => value === chosen) ? [] : [{ value: chosen, label: `Custom (${chosen})` }];
  const about = pcText(
    'How fast the agents move the mouse in your style: Like you = the speed of your recorded hand; Default: 1 in the browsers, 0.5 for this PC',
  );
  return (
    <SettingsRow label="Pointer speed" hint={editable ? toPc + about : settingsLockNote()}>
      <Select
        label="Pointer speed"
        value={chosen}
        options={[...speeds, ...custom]}
        disabled={!editable}
        onChange={(speed) => saveSettings({ pointer: { pace: speed === 'default' ? null : Number(speed) } })}
      />
    </SettingsRow>
  );
}
