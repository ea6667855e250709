import { readTimes, timesNamed } from '../../common/time/phrases/read-times.ts';
import type { Services } from '../services.ts';
import { personZone } from '../storage/person-zone.ts';

/** By which clocks to read the times in somebody's words: an hour by their own, a whole day as the company has it. */
export function zoneOfWords(
  services: Pick<Services, 'settings' | 'pcs'>,
  personId: string,
  text: string,
  writtenAt: number,
): string {
  const [days, hours] = [personZone(services), services.pcs.zoneOf(personId)];
  const times = hours ? timesNamed(readTimes(text, writtenAt, hours, true)) : [];
  return hours && times.some(({ allDay }) => !allDay) ? hours : days;
}
