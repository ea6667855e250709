import type { Settings } from '../../../../common/settings/settings.ts';
import { usualNight } from '../../../../common/time/time-window.ts';
import { Switch } from '../../controls/choices/switch.tsx';
import { SettingsInput } from '../../controls/fields/settings-input.tsx';
import { typedClock } from '../../controls/fields/typed-clock.ts';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { updateSettings } from '../../data/settings.ts';
import { saveSettings } from '../save-settings.ts';
import { canEditSettings } from '../settings-lock.ts';

type Hours = NonNullable<Settings['notifications']['quietHours']>;

export function QuietHoursRow({ hours }: { hours: Hours | undefined }) {
  const time = (label: string, key: keyof Hours) =>
    hours && (
      <SettingsInput
        class="clock"
        label={label}
        disabled={!canEditSettings()}
        value={hours[key]}
        onCommit={(typed) => runOrNotify(() => saveHours({ ...hours, [key]: typedClock(typed) }), 'Could not save')}
      />
    );
  return (
    <SettingsRow
      label="Quiet hours"
      hint="Replies and finished work don’t notify you then, and agents’ calls make no sound"
    >
      {time('Quiet from', 'from')}
      {hours && 'to'}
      {time('Quiet until', 'to')}
      <Switch
        label="Quiet hours"
        checked={hours !== undefined}
        disabled={!canEditSettings()}
        onChange={(on) => saveSettings({ notifications: { quietHours: on ? usualNight : null } })}
      />
    </SettingsRow>
  );
}

async function saveHours({ from, to }: Partial<Hours>): Promise<void> {
  if (!from || !to) throw new Error('Use a time like 08:00.');
  await updateSettings({ notifications: { quietHours: { from, to } } });
}
