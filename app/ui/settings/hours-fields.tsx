import type { TimeWindow } from '../../../common/time/time-window.ts';
import { SettingsInput } from '../controls/fields/settings-input.tsx';
import { typedClock } from '../controls/fields/typed-clock.ts';
import { runOrNotify } from '../controls/notices/toasts.ts';
import { canEditSettings } from './settings-lock.ts';

interface HoursFieldsProps {
  hours: TimeWindow;
  /** For a screen reader. */
  labels: Record<keyof TimeWindow, string>;
  save(hours: TimeWindow): Promise<unknown>;
}

/** "22:00 to 07:00" in a row of the settings. */
export function HoursFields({ hours, labels, save }: HoursFieldsProps) {
  async function saveTyped(key: keyof TimeWindow, typed: string): Promise<void> {
    const time = typedClock(typed);
    if (!time) throw new Error('Use a time like 08:00.');
    await save({ ...hours, [key]: time });
  }
  const field = (key: keyof TimeWindow) => (
    <SettingsInput
      class="clock"
      label={labels[key]}
      disabled={!canEditSettings()}
      value={hours[key]}
      onCommit={(typed) => runOrNotify(() => saveTyped(key, typed), 'Could not save')}
    />
  );
  return (
    <>
      {field('from')}
      to
      {field('to')}
    </>
  );
}
