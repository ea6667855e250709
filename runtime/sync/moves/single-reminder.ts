import { type Origin, originScheduleId } from '../../../common/origin.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import type { Database } from '../../storage/database.ts';
import { reminderKey } from '../../tasks/schedules/fire-schedule.ts';
import { ScheduleStore } from '../../tasks/schedules/schedule-store.ts';

/** What a wake of this origin reminds of, if that happens only once. Its wake has the same id on all PCs. */
export function singleReminder(db: Database, origin: Origin | undefined) {
  const schedules = new ScheduleStore(db);
  const { id, spec } = schedules.get(originScheduleId(origin) ?? '') ?? {};
  if (!id || !spec || !isOnceSpec(spec)) return undefined;
  const at = Math.ceil(spec.at);
  return { wakeId: `${reminderKey(id)}:${at}`, firedHere: schedules.hasRun(id)(at) };
}
