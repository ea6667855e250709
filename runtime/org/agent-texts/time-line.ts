import { fullDateTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';

/** What agents are told of the present moment: in each turn, and by a call before each answer of its free voice. */
export function timeLine(services: Pick<Services, 'clock' | 'settings'>): string {
  const zone = personZone(services);
  return `It is ${fullDateTime(services.clock.now(), zone)} (${zone}).`;
}
