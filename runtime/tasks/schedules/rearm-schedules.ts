import type { Schedule } from '../../../common/records/schedule.ts';
import { nextFire } from '../../../common/schedules/next-fire.ts';
import { validateScheduleSpec } from '../../../common/schedules/validate-schedule-spec.ts';
import type { Services } from '../../services.ts';
import { ScheduleStore } from './schedule-store.ts';

/** Gives a planned time to exactly the schedules that fire on this PC. What another PC missed is not replayed. */
export function rearmSchedules(services: Services, ownerId?: string): void {
  const store = new ScheduleStore(services.db);
  const isMisplaced = (schedule: Schedule) =>
    schedule.active && services.pcs.ownerRunsHere(schedule.ownerId) === (schedule.nextAt === undefined);

  let changed = false;
  for (const { id, spec, nextAt } of store.list({ ownerId }).filter(isMisplaced)) {
    if (validateScheduleSpec(spec, { minEveryMs: 1 })) continue;
    const placed = nextAt === undefined ? nextFire(spec, services.clock.now()) : undefined;
    if (placed === nextAt) continue;
    store.setNextAt(id, placed);
    changed = true;
  }
  if (changed) services.scheduler.arm();
}
