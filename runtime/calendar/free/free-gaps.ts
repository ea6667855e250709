import type { TimeSpan } from '../../../common/records/calendar-entry.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { overlaps } from '../store/busy.ts';

/** One calendar in a search for free time. */
export interface FreeTimeMember {
  busy: readonly TimeSpan[];
  from: number;
  to: number;
  /** Kept free before and after each busy span. */
  bufferMin?: number;
}

/** The gaps of at least that many minutes. */
export function freeGaps({ busy, from, to, bufferMin = 0 }: FreeTimeMember, minutes: number): TimeSpan[] {
  const buffer = Math.max(0, bufferMin) * minuteMs;
  const taken = busy
    .map(({ startAt, endAt }) => ({ startAt: startAt - buffer, endAt: endAt + buffer }))
    .filter((span) => overlaps(span, { startAt: from, endAt: to }))
    .sort((a, b) => a.startAt - b.startAt);
  const gaps: TimeSpan[] = [];
  let freeFrom = from;
  for (const { startAt, endAt } of [...taken, { startAt: to, endAt: to }]) {
    if (startAt - freeFrom >= minutes * minuteMs) gaps.push({ startAt: freeFrom, endAt: startAt });
    freeFrom = Math.max(freeFrom, endAt);
  }
  return gaps;
}

/** The gaps that all of them have. */
export function sharedGaps(members: readonly FreeTimeMember[], minutes: number): TimeSpan[] {
  const [first, ...others] = members.map((member) => freeGaps(member, minutes));
  return others.reduce((kept, gaps) => commonTime(kept, gaps, minutes), first ?? []);
}

function commonTime(some: TimeSpan[], others: TimeSpan[], minutes: number): TimeSpan[] {
  return some
    .flatMap((a) => others.map((b) => ({ startAt: Math.max(a.startAt, b.startAt), endAt: Math.min(a.endAt, b.endAt) })))
    .filter(({ startAt, endAt }) => endAt - startAt >= minutes * minuteMs)
    .sort((a, b) => a.startAt - b.startAt);
}
