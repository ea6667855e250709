import type { Schedule } from '../../../common/records/schedule.ts';
import type { Task } from '../../../common/records/task.ts';
import { isOnceSpec, runsLeft } from '../../../common/schedules/schedule-spec.ts';
import { hourMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { toldEarly } from '../store/watched-work.ts';
import { nextNotRun } from './plan-pass.ts';
import { letComeAgain } from './planned-line.ts';
import type { ScheduleStore } from './schedule-store.ts';
import { publishSchedule } from './shown-schedule.ts';

/**
 * A clock that is off by some hours may be that of another time zone, and then what has run was meant for that moment. One
 * that showed another day was wrong.
 */
const otherDayMs = 12 * hourMs;

/**
 * For a clock that was ahead and is right again: what repeats would stay silent until the time that it had shown, and what
 * comes once would not come at its time. What
 * has run is not run again, unless that was on another day. `after` may lie a moment back, as nobody tells when the clock was
 * set; `backMs` says by how much it was, or 0 when nobody saw it.
 */
export function planAnew(services: Services, store: ScheduleStore, after: number, backMs: number): void {
  const now = services.clock.now();
  const wasWrong = now + (backMs > otherDayMs ? 0 : otherDayMs);
  for (const { id, plannedAt } of store.uncountEarly(now + hourMs, wasWrong)) {
    const schedule = store.get(id);
    if (schedule) letComeAgain(services, schedule, plannedAt);
  }
  for (const id of toldEarly(services.db, now + hourMs)) {
    guarded(services.log, 'early notice of a task not forgotten', () => tellAgain(services, id), { taskId: id });
  }
  const plan = (schedule: Schedule) => {
    const { id, spec, createdAt, nextAt: old = Number.POSITIVE_INFINITY } = schedule;
    const nextAt = nextNotRun(spec, createdAt > now ? after : Math.max(after, createdAt), store.hasRun(id));
    if (nextAt === undefined || nextAt >= old) return;
    const planned = { ...schedule, nextAt, active: true };
    store.save(planned);
    publishSchedule(services, store, planned);
  };
  for (const schedule of store.setAhead(after, { planned: backMs > 0 }).filter(goesOn)) {
    if (!services.pcs.ownerRunsHere(schedule.ownerId)) continue;
    guarded(services.log, 'schedule not planned anew', () => plan(schedule), { scheduleId: schedule.id });
  }
}

/** One that has ended may have done so only by the wrong clock. What was to be said once was said. */
function goesOn({ kind, spec, runs, pausedBy }: Schedule): boolean {
  return (kind === 'reminder' || !isOnceSpec(spec)) && !pausedBy && runsLeft(spec, runs) > 0;
}

function tellAgain({ tasks }: Services, taskId: string): void {
  const edit = ({ ledger, waitingOn }: Task) => {
    delete ledger.ringedAt;
    delete waitingOn?.followedUp;
  };
  tasks.emit(tasks.mutate(taskId, edit));
}
