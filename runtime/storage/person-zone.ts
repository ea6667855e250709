import { resolveZone } from '../../common/time/zone.ts';
import type { Services } from '../services.ts';

/** The zone of every text that a person or an agent reads. */
export function personZone(services: Pick<Services, 'settings'>): string {
  try {
    return resolveZone(services.settings.get().profile.timezone);
  } catch {
    return resolveZone();
  }
}
