import type { Schedule, ShownSchedule } from '../../../../common/records/schedule.ts';
import { lastInstant } from '../../../../common/schedules/schedule-spec.ts';
import { firstListed } from '../../../../common/text/first-listed.ts';

const nextShown = 3;

export function scheduleState({ active, nextAt, pausedBy }: Schedule): 'next' | 'none' | 'paused' | 'ended' {
  if (active) return nextAt === undefined ? 'none' : 'next';
  return pausedBy ? 'paused' : 'ended';
}

export function scheduleNames(schedules: readonly Schedule[]): string {
  return firstListed(schedules.map(({ title }) => `“${title}”`));
}

/** The earliest next run first, those without one last. */
export function bySchedule(a: Schedule, b: Schedule): number {
  return (a.nextAt ?? lastInstant) - (b.nextAt ?? lastInstant) || a.createdAt - b.createdAt;
}

/** An owner's next few, and the rest: active, paused, and the ended ones that have run. */
export function splitSchedules(schedules: readonly ShownSchedule[], ownerId: string) {
  const own = schedules.filter((schedule) => schedule.ownerId === ownerId).sort((a, b) => b.createdAt - a.createdAt);
  const active = own.filter((schedule) => schedule.active).sort(bySchedule);
  const paused = own.filter((schedule) => scheduleState(schedule) === 'paused');
  const ended = own.filter((schedule) => scheduleState(schedule) === 'ended' && schedule.recentRuns?.length);
  return { next: active.slice(0, nextShown), rest: [...active.slice(nextShown), ...paused, ...ended] };
}

/** By chat or owner, in the order of each one's first schedule. */
export function groupSchedules<Key extends 'conversationId' | 'ownerId'>(
  schedules: readonly ShownSchedule[],
  key: Key,
): Map<Schedule[Key], ShownSchedule[]> {
  const groups = new Map<Schedule[Key], ShownSchedule[]>();
  for (const schedule of schedules.toSorted(bySchedule))
    groups.set(schedule[key], [...(groups.get(schedule[key]) ?? []), schedule]);
  return groups;
}
