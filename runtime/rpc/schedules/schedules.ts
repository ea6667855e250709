import { callingAgentId } from '../../../common/rpc.ts';
import { nextFireTimes } from '../../../common/schedules/next-fire-times.ts';
import type { Handler } from '../registrar.ts';

export const listSchedules: Handler<'schedules.list'> = (
  { conversationId, ownerId, all, endedSince },
  { services, scope },
) => {
  const active = !(all ?? !callingAgentId(scope));
  return services.scheduler.list({ conversationId, ownerId, active, endedSince });
};

export const previewSchedule: Handler<'schedules.preview'> = ({ spec, count, runs }, { services }) => ({
  times: nextFireTimes(spec, services.clock.now(), { count, runs }),
});

export const deleteSchedule: Handler<'schedules.delete'> = ({ id }, { services: { scheduler } }) => {
  scheduler.remove(scheduler.require(id).id);
  return { ok: true };
};
