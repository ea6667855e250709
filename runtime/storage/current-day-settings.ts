import { daySettings } from '../../common/settings/section-readers.ts';
import type { DaySettings } from '../../common/settings/settings.ts';
import type { SettingsStore } from './settings/settings-store.ts';

/** The person's working day; the usual one when the settings cannot be read. */
export function currentDaySettings({ settings }: { settings: SettingsStore }): DaySettings {
  try {
    return daySettings(settings.get());
  } catch {
    return daySettings(undefined);
  }
}
