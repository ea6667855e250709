import type { Schedule } from '../../../common/records/schedule.ts';
import { isOnceSpec, runsLeft } from '../../../common/schedules/schedule-spec.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { nextNotRun } from './plan-pass.ts';
import type { ScheduleStore } from './schedule-store.ts';
import { publishSchedule } from './shown-schedule.ts';

/** A run so long before its time was none of that day. */
const earlyMs = 12 * hourMs;

/**
 * For a clock that was ahead and is right again: what repeats would stay silent until the time that it had shown. What
 * has run is not run again, unless that was long before its time. `after` may lie a moment back, as nobody tells when the clock was set.
 */
export function planAnew(
  services: Services,
  store: ScheduleStore,
  after: number,
  { wasSeen }: { wasSeen: boolean },
): void {
  const now = services.clock.now();
  store.uncountEarly(now + earlyMs);
  const plan = (schedule: Schedule) => {
    const { id, spec, createdAt, nextAt: old = Number.POSITIVE_INFINITY } = schedule;
    const nextAt = nextNotRun(spec, createdAt > now ? after : Math.max(after, createdAt), store.hasRun(id));
    if (nextAt === undefined || nextAt >= old) return;
    const planned = { ...schedule, nextAt, active: true };
    store.save(planned);
    publishSchedule(services, store, planned);
  };
  for (const schedule of store.setAhead(after, { planned: wasSeen }).filter(goesOn)) {
    if (!services.pcs.ownerRunsHere(schedule.ownerId)) continue;
    guarded(services.log, 'schedule not planned anew', () => plan(schedule), { scheduleId: schedule.id });
  }
}

/** One that has ended may have done so only by the wrong clock. */
function goesOn({ spec, runs, pausedBy }: Schedule): boolean {
  return !isOnceSpec(spec) && !pausedBy && runsLeft(spec, runs) > 0;
}
