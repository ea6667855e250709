import { pastedAfterEdit } from '../../../common/dictation/pasted-text.ts';
import { OstrelError, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { scheduleMethods } from '../../../common/methods/schedules.ts';
import { type Schedule, type ShownSchedule, scheduleText } from '../../../common/records/schedule.ts';
import { callingAgentId, isAgentOrScript } from '../../../common/rpc.ts';
import { nextFireTimes } from '../../../common/schedules/next-fire-times.ts';
import { isOnceSpec } from '../../../common/schedules/schedule-spec.ts';
import { quoted } from '../../../common/text/wording.ts';
import { mentionsAfterEdit, mentionsAhead } from '../../org/chats/lines/line-mentions.ts';
import { agentMayWrite, refuseWriter } from '../../org/chats/lines/refuse-writer.ts';
import { maskWords } from '../../security/secrets/capture/capture-words.ts';
import type { Services } from '../../services.ts';
import { messageSchedulePayload, scheduleTitle } from '../../tasks/schedules/message-schedule-payload.ts';
import { refusePast, type SchedulePatch } from '../../tasks/schedules/schedule-edits.ts';
import { plannedMessageForAgent } from '../../visibility/records-for-others.ts';
import { signerOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const listSchedules: Handler<'schedules.list'> = (
  { conversationId, ownerId, all, endedSince },
  { services, scope },
) => {
  const agentId = callingAgentId(scope);
  const found = services.scheduler.list({ conversationId, ownerId, active: !(all ?? !agentId), endedSince });
  return agentId ? found.map(withoutPersonsWords) : found;
};

const previewSchedule: Handler<'schedules.preview'> = ({ spec, count, runs }, { services }) => ({
  times: nextFireTimes(spec, services.clock.now(), { count, runs }),
});

const deleteSchedule: Handler<'schedules.delete'> = ({ id }, { services: { scheduler } }) => {
  scheduler.remove(scheduler.require(id).id);
  return { ok: true };
};

const updateSchedule: Handler<'schedules.update'> = (params, context) => {
  const { services } = context;
  const schedule = services.scheduler.require(params.id);
  const by = signerOfCall(context);
  if (params.open !== undefined) {
    refuseOthersWords(schedule, { payload: {} }, by);
    return services.scheduler.holdOpen(schedule.id, params.open);
  }
  if (params.spec && isOnceSpec(schedule.spec) && schedule.runs > (params.runs ?? schedule.runs))
    throw new OstrelError('conflict', 'It went out meanwhile, so nothing was changed.');
  if (params.spec && isAgentOrScript(context.scope)) refusePast(params.spec, services.clock.now());
  const patch: SchedulePatch = {
    active: params.active,
    spec: params.spec,
    conversationId: readOtherChat(params, schedule, services),
    ...scheduleMessagePatch(services, params, schedule),
  };
  patch.title = params.title ?? patch.title;

  refuseOthersWords(schedule, patch, by);
  const text = scheduleText(schedule);
  // Once its answer was lost, a change is sent again over a text that it has replaced by itself.
  const known = [params.over, params.body].map((each) => each?.trim());
  if (params.body && params.over !== undefined && !known.includes(text.trim())) {
    const message = `Somebody has changed it meanwhile: ${quoted(text, 300)}. Save again to put your text in its place.`;
    throw new OstrelError('conflict', message, { details: { text } });
  }
  return services.scheduler.update(schedule.id, patch, by);
};

export const registerSchedulesRpc = registrar(scheduleMethods, {
  'schedules.list': { agent: 'open', run: listSchedules },
  'schedules.update': { agent: 'open', run: updateSchedule },
  'schedules.preview': { agent: 'open', run: previewSchedule },
  'schedules.delete': { agent: 'open', run: deleteSchedule },
});

type UpdateParams = ParamsOf<'schedules.update'>;

/** A scheduled message goes out under its owner's name. */
function refuseOthersWords({ id, kind, ownerId }: Schedule, patch: SchedulePatch, by: string): void {
  if (kind !== 'message' || ownerId === by || !(patch.payload || patch.conversationId)) return;
  // People see to what agents have planned.
  if (isHumanId(by) && !isHumanId(ownerId)) return;
  throw new OstrelError('forbidden', 'Only the author can edit this message.', { details: { scheduleId: id } });
}

function readOtherChat({ conversationId }: UpdateParams, schedule: Schedule, services: Services): string | undefined {
  if (conversationId === undefined || conversationId === schedule.conversationId) return undefined;
  const { id: scheduleId, ownerId } = schedule;
  if (schedule.kind !== 'message') throwBadRequest('Only a scheduled message moves to another chat.', { scheduleId });
  if (!services.chats.get(conversationId)) throwNotFound('Chat', { conversationId });
  if (isHumanId(ownerId)) refuseWriter(services, conversationId, { authorId: ownerId, authorKind: 'human' });
  else if (!agentMayWrite(services, conversationId, ownerId))
    throwBadRequest('Its agent is not in that chat.', { scheduleId, conversationId });
  return conversationId;
}

function scheduleMessagePatch(
  services: Services,
  { body, priority, mentions, conversationId, pasted }: UpdateParams,
  { id, kind, title, payload: old, ownerId: authorId, conversationId: chatId = '' }: Schedule,
): SchedulePatch {
  if (kind === 'reminder') {
    if (priority || mentions) throwBadRequest('A reminder has only its note to change.', { scheduleId: id });
    return body === undefined ? {} : { title: scheduleTitle(body), payload: { note: body } };
  }
  if (!body && !priority && !mentions && !conversationId) return {};
  const before = old.body ?? title;
  const line = { conversationId: conversationId ?? chatId, authorId, body: before, mentions: old.mentions ?? [] };
  const namedIn = (body: string) => mentionsAhead(services, { ...line, body });
  const worded = messageSchedulePayload(body ?? before, {
    mentions: mentions ?? mentionsAfterEdit(services, line, body ?? before, namedIn),
    priority: priority ?? (old.silent ? 'silent' : old.priority),
    pasted: body === undefined ? (old.pasted ?? []) : pastedAfterEdit(body, old.pasted, maskWords(services, pasted)),
    ultra: old.ultra,
  });
  return { title: worded.title, payload: worded.payload };
}

/** Until a person's message is sent, they alone read it. */
function withoutPersonsWords(schedule: ShownSchedule): ShownSchedule {
  const { kind, ownerId } = schedule;
  if (kind !== 'message' || !isHumanId(ownerId)) return schedule;
  return plannedMessageForAgent(schedule);
}
