import { clockTime, fullDateTime } from '../../../common/time/format-time.ts';
import type { Services } from '../../services.ts';
import { personZone } from '../../storage/person-zone.ts';

/** Whoever lives by other clocks means those when they name a time. */
export function otherClocks(
  services: Pick<Services, 'clock' | 'settings' | 'pcs' | 'people'>,
  people: readonly string[],
): string[] {
  const now = services.clock.now();
  return people.flatMap((id) => {
    const zone = services.pcs.zoneOf(id);
    if (!zone || clockTime(now, zone) === clockTime(now, personZone(services))) return [];
    const name = services.people.nameOf(id) ?? id;
    return `For ${name} it is ${fullDateTime(now, zone)} (${zone}): the times in their words are meant so, and tools get them with that offset.`;
  });
}

/** What agents are told of the present moment: in each turn, and by a call before each answer of its free voice. */
export function timeLine(services: Pick<Services, 'clock' | 'settings'>): string {
  const zone = personZone(services);
  return `It is ${fullDateTime(services.clock.now(), zone)} (${zone}).`;
}
