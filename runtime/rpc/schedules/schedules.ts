import { isHumanId } from '../../../common/ids.ts';
import type { SchedulePayload, ShownSchedule } from '../../../common/records/schedule.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { nextFireTimes } from '../../../common/schedules/next-fire-times.ts';
import { toAll, toldTo, toNone } from '../../visibility/told.ts';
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
  const { kind, ownerId, payload } = schedule;
  if (kind !== 'message' || !isHumanId(ownerId)) return schedule;
  return toldTo('agent', schedule, messageTells, {
    title: 'A message',
    payload: toldTo('agent', payload, payloadTells, {}),
  });
}

const form = { agent: 'form' } as const;

const messageTells = {
  id: toAll,
  ownerId: toAll,
  kind: toAll,
  title: form,
  spec: toAll,
  payload: form,
  active: toAll,
  pausedBy: toAll,
  conversationId: toAll,
  taskId: toAll,
  nextAt: toAll,
  lastAt: toAll,
  runs: toAll,
  createdAt: toAll,
  recentRuns: toAll,
  nextRuns: toAll,
} as const satisfies Record<keyof ShownSchedule, object>;

const payloadTells = {
  note: toAll,
  body: toNone,
  mentions: toNone,
  priority: toAll,
  silent: toAll,
  ultra: toAll,
  byScript: toAll,
  toldAtHome: toAll,
  pc: toAll,
  behind: toAll,
  unasked: toAll,
  inherits: toAll,
  looks: toAll,
  answers: toAll,
  left: toAll,
  chatGone: toAll,
  openUntil: toAll,
} as const satisfies Record<keyof SchedulePayload, object>;

export const previewSchedule: Handler<'schedules.preview'> = ({ spec, count, runs }, { services }) => ({
  times: nextFireTimes(spec, services.clock.now(), { count, runs }),
});

export const deleteSchedule: Handler<'schedules.delete'> = ({ id }, { services: { scheduler } }) => {
  scheduler.remove(scheduler.require(id).id);
  return { ok: true };
};
