import { jsonObject, orNull, toJson } from '../../../common/columns.ts';
import { asObject, asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { originChatId } from '../../../common/origin.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import { messageFromRow } from '../../../common/records/message.ts';
import { sharedColumns, shownToMembers } from '../../../common/records/shared-columns.ts';
import { taskFromRow } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';
import { isInvolved } from '../../tasks/work/giving/give-rights.ts';
import { settingsForColleague } from '../../visibility/chats-for-others.ts';
import { idForColleague } from '../../visibility/ids-for-colleague.ts';
import { messageForColleague } from '../../visibility/lines-for-others.ts';
import { taskForColleague } from '../../visibility/task-for-colleague.ts';
import { RowParts } from '../parts/row-parts.ts';

type Needs = Pick<Services, 'db' | 'settings' | 'agents' | 'chats' | 'tasks' | 'people'>;

export interface MemberReader {
  /** The id of the member's entry. */
  personId: string;
  /** The member's device. */
  deviceId: string;
}

const statusPart = RowParts.of('tasks')?.nameOf('status') ?? 'status';

type Form = (services: Needs, state: JsonObject, reader: MemberReader) => JsonObject;

/**
 * The company's records as a member's device keeps them: in that member's naming, and with what their page shows. Which
 * columns those are stands in `sharedColumns`.
 */
export const formsForMembers: Record<string, Form> = {
  conversations: chatForm,
  agents: agentForm,
  tasks: taskForm,
  messages: lineForm,
  accounts: (_, state) => pick(state, shownToMembers(sharedColumns.accounts)),
};

function chatForm(services: Pick<Services, 'db'>, state: JsonObject, { personId }: MemberReader): JsonObject {
  const settings = jsonObject<ChatSettings>(state.settings) ?? {};
  return {
    ...pick(state, shownToMembers(sharedColumns.conversations)),
    created_by: idForColleague(personId, asText(state.created_by)),
    settings: toJson(settingsForColleague(services, personId, settings)),
    members: asObjects(state.members).map((member) => memberCells(member, personId)),
  };
}

export function memberCells({ member_id, kind, role, joined_at, left_at }: JsonObject, personId: string): JsonObject {
  return { member_id: idForColleague(personId, asText(member_id)), kind, role, joined_at, left_at };
}

/** Of an agent that runs on the member's own PC, that PC needs all, its instructions too. */
function agentForm(
  { agents }: Pick<Services, 'agents'>,
  state: JsonObject,
  { personId, deviceId }: MemberReader,
): JsonObject {
  const view = (id: unknown) => (typeof id === 'string' ? idForColleague(personId, id) : null);
  return {
    ...(state.device_id === deviceId
      ? { ...state, instructions: agents.instructions(asText(state.id)).others }
      : pick(state, shownToMembers(sharedColumns.agents))),
    created_by: view(state.created_by),
    person_manager_id: view(state.person_manager_id),
  };
}

/** Neither the title that its chat once had, nor what the task itself said before. */
function taskForm(services: Needs, state: JsonObject, { personId }: MemberReader): JsonObject {
  const task = taskFromRow(state);
  const shown = taskForColleague(services, personId, task);
  const isFromChat = originChatId(shown.origin) !== undefined;
  return {
    ...pick(state, shownToMembers(sharedColumns.tasks)),
    notes: shown.notes,
    assignee_id: orNull(shown.assigneeId),
    created_by: shown.createdBy,
    assigned_by: orNull(shown.assignedBy),
    waiting_on: shown.waitingOn ? toJson(shown.waitingOn) : null,
    ledger: toJson(pick({ ...shown.ledger }, shownToMembers(sharedColumns.tasks.ledger.fields))),
    source_label: isFromChat ? null : orNull(shown.origin?.label),
    // Whoever has it no more may still have ended it. No other later change of theirs keeps the company's word out.
    times: isInvolved(personId, task) ? state.times : pick(asObject(state.times), [statusPart]),
  };
}

function lineForm(
  services: Pick<Services, 'db' | 'settings' | 'agents' | 'people'>,
  state: JsonObject,
  { personId }: MemberReader,
): JsonObject {
  const { authorId, body, mentions, meta } = messageForColleague(services, personId, messageFromRow(state));
  return {
    ...pick(state, shownToMembers(sharedColumns.messages)),
    author_id: authorId,
    body,
    mentions: toJson(mentions),
    meta: toJson(meta),
  };
}

export function pick(state: JsonObject, names: readonly string[]): JsonObject {
  return Object.fromEntries(names.flatMap((name) => (state[name] === undefined ? [] : [[name, state[name]]])));
}
