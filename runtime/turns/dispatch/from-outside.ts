import { originScheduleId } from '../../../common/origin.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import type { Services } from '../../services.ts';
import type { Wake } from '../../tasks/wakes/wake.ts';
import { isNewFromPerson } from './circle-store.ts';

const outsideReasons = ['event', 'manual', 'answer'];

interface Cause extends Pick<Wake, 'origin' | 'taskId'> {
  reason: string;
  /** When the turn began; a wake has none yet. */
  startedAt?: number;
}

/**
 * Whether a person or somebody outside set it off, by something else than a line. All else are the agents' own doings, their
 * notes to themselves and the routines that they thought of too.
 */
export function isFromOutside(services: Pick<Services, 'db' | 'scheduler'>, cause: Cause): boolean {
  const { reason, taskId, startedAt = Infinity } = cause;
  if (outsideReasons.includes(reason) || (taskId && isNewFromPerson(services.db, taskId, startedAt))) return true;
  const schedule = scheduleOf(services, cause);
  return schedule !== undefined && !isOnceSpec(schedule.spec) && !schedule.payload.unasked;
}

export function scheduleOf({ scheduler }: Pick<Services, 'scheduler'>, { origin }: Pick<Cause, 'origin'>) {
  const id = originScheduleId(origin);
  return id ? scheduler.get(id) : undefined;
}
