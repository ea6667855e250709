import type { Schedule } from '../../../common/records/schedule.ts';
import { firstFire } from '../../../common/schedules/next-fire.ts';
import { validateScheduleSpec } from '../../../common/schedules/schedule-fields.ts';
import type { Services } from '../../services.ts';
import { ScheduleStore } from './schedule-store.ts';

/**
 * Gives a planned time to exactly the schedules that fire on this PC. What another PC missed is not replayed, but a single
 * time that nobody has carried out is still owed. While an agent moves, they fire on the PC that it leaves.
 */
export function rearmSchedules(
  services: Pick<Services, 'clock' | 'db' | 'pcs' | 'sync' | 'scheduler'>,
  ownerId?: string,
): void {
  const store = new ScheduleStore(services.db);
  const firesHere = (id: string) => services.sync.moves.firesFrom(id) ?? services.pcs.ownerRunsHere(id);
  const isMisplaced = (schedule: Schedule) =>
    schedule.active && firesHere(schedule.ownerId) === (schedule.nextAt === undefined);

  let changed = false;
  for (const { id, spec, nextAt } of store.list({ ownerId }).filter(isMisplaced)) {
    if (validateScheduleSpec(spec, { minEveryMs: 1 })) continue;
    const placed = nextAt === undefined ? firstFire(spec, services.clock.now()) : undefined;
    if (placed === nextAt) continue;
    store.setNextAt(id, placed);
    changed = true;
  }
  if (changed) services.scheduler.arm();
}
