import { defaultDay } from './defaults.ts';
import type { DaySettings, Settings } from './settings.ts';

export function daySettings(settings: { day?: Partial<DaySettings> } | undefined): DaySettings {
  return { ...defaultDay, ...settings?.day };
}

/** Whole days; 0 means no limit. */
export function retentionSettings(settings: Pick<Settings, 'lifecycle'> | undefined) {
  return { traceDays: 0, historyDays: 0, ...settings?.lifecycle?.retention };
}
