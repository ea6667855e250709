import type { DaySettings } from '../../../../common/settings/settings.ts';
import { clockMinutes } from '../../../../common/time/local-time.ts';
import { SettingsInput } from '../../controls/fields/settings-input.tsx';
import { typedClock } from '../../controls/fields/typed-clock.ts';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { settingsValue, updateSettings } from '../../data/settings.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';

type Hours = Pick<DaySettings, 'workStart' | 'workEnd'>;

export function WorkingHours() {
  const day = settingsValue.value?.day;
  if (!day) return null;
  const { workStart, workEnd } = day;
  const editable = canEditSettings();
  const time = (label: string, key: keyof Hours) => (
    <SettingsInput
      class="clock"
      label={label}
      disabled={!editable}
      value={day[key]}
      onCommit={(typed) =>
        runOrNotify(() => saveHours({ workStart, workEnd, [key]: typedClock(typed) ?? typed }), 'Could not save')
      }
    />
  );
  return (
    <SettingsGroup title="Tasks" hint={!editable && settingsLockNote()}>
      <SettingsRow label="Working hours" disabled={!editable}>
        {time('Work starts', 'workStart')}
        to
        {time('Work ends', 'workEnd')}
      </SettingsRow>
    </SettingsGroup>
  );
}

async function saveHours({ workStart, workEnd }: Hours): Promise<void> {
  const [start, end] = [clockMinutes(workStart), clockMinutes(workEnd)];
  if (start === undefined || end === undefined) throw new Error('Use a time like 08:00.');
  if (start >= end) throw new Error('Work has to end after it starts.');
  await updateSettings({ day: { workStart, workEnd } });
}
