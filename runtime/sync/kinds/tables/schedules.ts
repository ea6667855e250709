import type { Services } from '../../../services.ts';
import { emitArrived } from '../../../storage/arrived.ts';
import { rearmSchedules } from '../../../tasks/schedules/rearm-schedules.ts';
import { ScheduleStore } from '../../../tasks/schedules/schedule-store.ts';
import type { TableRules } from './table-kind.ts';

/** Each PC plans the schedules that fire on it. */
export function scheduleRules(services: Services): TableRules {
  const { db } = services;
  const schedules = new ScheduleStore(db);
  const specOf = (id: string) => db.get<{ spec: string }>('SELECT spec FROM schedules WHERE id = ?', [id])?.spec;
  return {
    write: ({ id, state, store }) => {
      const before = specOf(id);
      store(state);
      if (state.active !== 1 || specOf(id) !== before) schedules.setNextAt(id, undefined);
      rearmSchedules(services, String(state.owner_id));
    },
    drop: (id) => {
      schedules.delete(id);
      db.afterCommit(() => {
        emitArrived(services, 'schedule.removed', { id });
        services.scheduler.arm();
      });
    },
    settle: (id) => {
      const schedule = schedules.get(id);
      if (schedule) rearmSchedules(services, schedule.ownerId);
    },
  };
}
