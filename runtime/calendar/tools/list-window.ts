import { throwBadRequest } from '../../../common/errors.ts';
import { longestDaysMs } from '../../../common/time/durations.ts';
import { addDays, localDate, localInstant } from '../../../common/time/local-time.ts';
import { namedDay, parseWhen } from '../../../common/time/parse-when.ts';
import { quoted } from '../../org/agent-texts/wording.ts';

const maxDays = 31;

/** The days an agent asks for; without a word from it, today and tomorrow. */
export function readWindow(given: { from?: string; to?: string }, now: number, zone: string) {
  const start = given.from?.trim();
  const end = given.to?.trim();
  const from = start ? parseWhen(start, now, zone) : localInstant(localDate(now, zone), 0, zone);
  if (from === undefined) throwBadRequest(`I cannot read from ${quoted(start ?? '', 60)}.`);

  const dayAfter = (date: string, days: number) => localInstant(addDays(date, days), 0, zone);
  const lastDay = end && namedDay(end, now, zone);
  const last = lastDay ? dayAfter(lastDay, 1) : parseWhen(end, now, zone);
  const to = end ? last : dayAfter(localDate(from, zone), 2);
  if (to === undefined || to <= from) throwBadRequest('Give to as a time after from.');
  if (to - from > longestDaysMs(maxDays)) throwBadRequest(`Read at most ${maxDays} days at once.`);
  return { from, to };
}
