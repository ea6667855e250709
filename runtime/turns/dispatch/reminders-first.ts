import { originScheduleId } from '../../../common/origin.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import type { TurnWork } from './claim-work.ts';

export function isReminder({ origin }: Pick<Wake, 'origin'>): boolean {
  return originScheduleId(origin) !== undefined;
}

/** The newest first: one that cut off the turn of another is seen to before that turn goes on. */
export function dueReminders(due: readonly Wake[]): Wake[] {
  return due.filter(isReminder).sort((a, b) => b.dueAt - a.dueAt);
}

/** Whether a due reminder may cut off this work. Each does so once at most, and none its own earlier time. */
export function isOvertaken({ wakes }: TurnWork, due: readonly Wake[]): boolean {
  const [newest] = dueReminders(due);
  const own = wakes.filter(isReminder);
  return !!newest && own.every(({ origin, dueAt }) => origin?.source !== newest.origin?.source && dueAt < newest.dueAt);
}
