import { isHumanId } from '../../../common/ids.ts';
import type { ShownSchedule } from '../../../common/records/schedule.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { nextFireTimes } from '../../../common/schedules/next-fire-times.ts';
import { plannedMessageForAgent } from '../../visibility/records-for-others.ts';
import type { Handler } from '../registrar.ts';

export const listSchedules: Handler<'schedules.list'> = (
  { conversationId, ownerId, all, endedSince },
  { services, scope },
) => {
  const agentId = callingAgentId(scope);
  const found = services.scheduler.list({ conversationId, ownerId, active: !(all ?? !agentId), endedSince });
  return agentId ? found.map(withoutPersonsWords) : found;
};

/** Until a person's message is sent, they alone read it. */
function withoutPersonsWords(schedule: ShownSchedule): ShownSchedule {
  const { kind, ownerId } = schedule;
  if (kind !== 'message' || !isHumanId(ownerId)) return schedule;
  return plannedMessageForAgent(schedule);
}

export const previewSchedule: Handler<'schedules.preview'> = ({ spec, count, runs }, { services }) => ({
  times: nextFireTimes(spec, services.clock.now(), { count, runs }),
});

export const deleteSchedule: Handler<'schedules.delete'> = ({ id }, { services: { scheduler } }) => {
  scheduler.remove(scheduler.require(id).id);
  return { ok: true };
};
