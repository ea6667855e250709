import { rejectParam } from '../../../common/fields/params.ts';
import { dayMs } from '../../../common/time/durations.ts';

const maxEntryDays = 14;

export function checkEndAt(startAt: number, endAt: number): void {
  if (endAt <= startAt || endAt - startAt > maxEntryDays * dayMs) {
    rejectParam('endAt', `a time after startAt (at most ${maxEntryDays} days later)`);
  }
}

export function checkWindow({ from, to }: { from: number; to: number }, maxDays: number): void {
  if (to <= from || to - from > maxDays * dayMs) {
    rejectParam('to', `a time after from (at most ${maxDays} days later)`);
  }
}
