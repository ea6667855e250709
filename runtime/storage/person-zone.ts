import { resolveZone } from '../../common/time/zone.ts';
import type { SettingsStore } from './settings/settings-store.ts';

/** The zone of every text that a person or an agent reads. */
export function personZone({ settings }: { settings: SettingsStore }): string {
  try {
    return resolveZone(settings.get().profile.timezone);
  } catch {
    return resolveZone();
  }
}
