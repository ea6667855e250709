import type { Schedule, ShownSchedule } from '../../../common/records/schedule.ts';
import { firstFire } from '../../../common/schedules/next-fire.ts';
import { nextFireTimes } from '../../../common/schedules/next-fire-times.ts';
import { runsLeft } from '../../../common/schedules/schedule-spec.ts';
import type { Services } from '../../services.ts';
import type { ScheduleStore } from './schedule-store.ts';

export function shownSchedule(store: ScheduleStore, schedule: Schedule, now: number): ShownSchedule {
  const { onThisPc: recentRuns } = store.recentRuns(schedule.id);
  return { ...schedule, ...(recentRuns.length > 0 && { recentRuns }), ...comingRuns(schedule, now) };
}

export function publishSchedule({ db, bus, clock }: Services, store: ScheduleStore, schedule: Schedule): ShownSchedule {
  const shown = shownSchedule(store, schedule, clock.now());
  db.afterCommit(() => bus.emit('schedule.upserted', shown));
  return shown;
}

function comingRuns({ active, spec, runs, nextAt }: Schedule, now: number): Partial<ShownSchedule> {
  if (!active || runsLeft(spec, runs) === 0) return {};
  try {
    // Without a stored time it fires on another PC.
    const firstAt = nextAt ?? firstFire(spec, now);
    return firstAt === undefined ? {} : { nextAt: firstAt, nextRuns: nextFireTimes(spec, now, { firstAt, runs }) };
  } catch {
    // A broken rule is still listed, so that it can be mended or deleted.
    return {};
  }
}
