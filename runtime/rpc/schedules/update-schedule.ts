import { OstrelError, throwBadRequest, throwNotFound } from '../../../common/errors.ts';
import {
  type Params,
  readId,
  readOptionalBoolean,
  readOptionalEnum,
  readOptionalId,
  readOptionalIdList,
  readOptionalObject,
  readOptionalString,
} from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { Schedule, ShownSchedule } from '../../../common/records/schedule.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { messageSchedulePayload, scheduleTitle } from '../../tasks/schedules/message-schedule-payload.ts';
import type { SchedulePatch } from '../../tasks/schedules/schedule-edits.ts';
import { is, nullable, takesOnly } from '../schema.ts';

const priorities = ['normal', 'important', 'silent'] as const;

export const updateScheduleParams = takesOnly(
  'Pauses or resumes a schedule, or changes its rule, wording or chat.',
  {
    id: is.text(),
    conversationId: nullable(is.text()),
    active: nullable(is.boolean),
    spec: nullable(is.object()),
    title: nullable(is.text()),
    body: nullable(is.text()),
    priority: nullable(is.oneOf(priorities)),
    mentions: nullable(is.list(is.text())),
  },
  ['id'],
);

export function updateSchedule(params: Params, { services, scope }: RpcContext): ShownSchedule {
  const schedule = services.scheduler.require(readId(params));
  const patch: SchedulePatch = {
    active: readOptionalBoolean(params, 'active'),
    spec: readOptionalObject(params, 'spec'),
    conversationId: readOtherChat(params, schedule, services),
    ...scheduleMessagePatch(params, schedule),
  };
  patch.title = readOptionalString(params, 'title', { max: 120, allowEmpty: true }) ?? patch.title;
  // An agent acts as itself here as in its tools, or it could lift the person's pause.
  const agentId = callingAgentId(scope);
  if (agentId) refuseOthersWords(schedule, patch, agentId);
  return services.scheduler.update(schedule.id, patch, agentId ?? humanId);
}

/** A scheduled message goes out under its owner's name. */
function refuseOthersWords({ id, kind, ownerId }: Schedule, patch: SchedulePatch, agentId: string): void {
  if (kind !== 'message' || ownerId === agentId || !(patch.payload || patch.conversationId)) return;
  throw new OstrelError('forbidden', 'Only the author can edit this message.', { details: { scheduleId: id } });
}

function readOtherChat(params: Params, schedule: Schedule, { chats }: Services): string | undefined {
  const conversationId = readOptionalId(params, 'conversationId');
  if (conversationId === undefined || conversationId === schedule.conversationId) return undefined;
  const { id: scheduleId, ownerId } = schedule;
  if (schedule.kind !== 'message') throwBadRequest('Only a scheduled message moves to another chat.', { scheduleId });
  if (!chats.get(conversationId)) throwNotFound('Chat', { conversationId });
  if (ownerId !== humanId && !chats.isMember(conversationId, ownerId)) {
    throwBadRequest('Its agent is not in that chat.', { scheduleId, conversationId });
  }
  return conversationId;
}

function scheduleMessagePatch(params: Params, { id, kind, title, payload: old }: Schedule): SchedulePatch {
  const body = readOptionalString(params, 'body', { max: 100_000, multiline: true });
  const priority = readOptionalEnum(params, 'priority', priorities);
  const mentions = readOptionalIdList(params, 'mentions', 50);
  if (kind === 'reminder') {
    if (priority || mentions) throwBadRequest('A reminder has only its note to change.', { scheduleId: id });
    return body === undefined ? {} : { title: scheduleTitle(body), payload: { note: body } };
  }
  if (!body && !priority && !mentions) return {};
  const worded = messageSchedulePayload(body ?? old.body ?? title, {
    mentions: mentions ?? old.mentions,
    priority: priority ?? (old.silent ? 'silent' : old.priority),
  });
  const dropped = { mentions: undefined, priority: undefined, silent: undefined };
  return { title: worded.title, payload: { ...dropped, ...worded.payload } };
}
