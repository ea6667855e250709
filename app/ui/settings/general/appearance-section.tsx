import type { Theme } from '../../../../common/settings/choices.ts';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { PxStepper } from '../../controls/fields/px-stepper.tsx';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { isPcWindow, osName } from '../../foundation/platform.ts';
import { labelSize, setTextSize, textSize } from '../../foundation/text-size.ts';
import { saveSettings } from '../save-settings.ts';
import { hasRowHere, settingLabel } from '../setting-rows.ts';

const themes = [
  { value: 'system', label: 'System' },
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
] as const;

export function AppearanceSection({ theme }: { theme: Theme }) {
  const sizeKeys = isPcWindow ? ` – also ${osName === 'mac' ? '⌘' : 'Ctrl'} + and −` : '';
  return (
    <SettingsGroup title="Appearance">
      {hasRowHere('preferences.theme') && (
        <SettingsRow
          label={settingLabel('preferences.theme')}
          reserve
          hint="More of the look is theme.css in the data folder – ask your AI"
        >
          <Segmented
            label={settingLabel('preferences.theme')}
            value={theme}
            options={themes}
            onChange={(chosen) => saveSettings({ preferences: { theme: chosen } })}
          />
        </SettingsRow>
      )}
      <SizeRow label="Labels size" kind={labelSize} about="Headings, chat names, setting names and other short texts" />
      <SizeRow label="Text size" kind={textSize} about="Chats, prompts and other long texts" keys={sizeKeys} />
    </SettingsGroup>
  );
}

interface SizeRowProps {
  label: string;
  kind: typeof labelSize;
  about: string;
  keys?: string;
}

/** Kept on this device. */
function SizeRow({ label, kind, about, keys = '' }: SizeRowProps) {
  const { min, max, base, px } = kind;
  return (
    <SettingsRow label={label} hint={`${about} · ${min}–${max} px, ${base} by default${keys}`}>
      <PxStepper label={label} value={px.value} min={min} max={max} onCommit={(wanted) => setTextSize(kind, wanted)} />
    </SettingsRow>
  );
}
