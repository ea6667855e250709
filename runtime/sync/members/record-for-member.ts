import { jsonObject, orNull, toJson } from '../../../common/columns.ts';
import { asObjects, asText, type JsonObject } from '../../../common/json.ts';
import { originChatId } from '../../../common/origin.ts';
import type { ChatSettings } from '../../../common/records/conversation.ts';
import { messageFromRow } from '../../../common/records/message.ts';
import { taskFromRow } from '../../../common/records/task.ts';
import type { Services } from '../../services.ts';
import { settingsForPerson } from '../../visibility/chat-for-person.ts';
import { messageForPerson } from '../../visibility/message-for-person.ts';
import { idForPerson } from '../../visibility/person-ids.ts';
import { taskForPerson } from '../../visibility/task-for-person.ts';

export interface Reader {
  /** The id of the member's entry. */
  person: string;
  /** The member's device. */
  deviceId: string;
}

type Form = (services: Services, state: JsonObject, reader: Reader) => JsonObject;

/**
 * The company's records as a member's device keeps them: in that member's naming, and with what their page shows. The
 * columns are listed, so that a new one stays here until somebody decides otherwise.
 */
export const formsForMembers: Record<string, Form> = {
  conversations: chatForm,
  agents: agentForm,
  tasks: taskForm,
  messages: lineForm,
  accounts: (_, state) => pick(state, ['id', 'provider', 'label', 'auth', 'plan', 'email', 'created_at']),
};

function chatForm(services: Services, state: JsonObject, { person }: Reader): JsonObject {
  const settings = jsonObject<ChatSettings>(state.settings) ?? {};
  return {
    ...pick(state, ['id', 'title', 'title_named', 'created_at', 'updated_at', 'archived_at']),
    created_by: idForPerson(person, asText(state.created_by)),
    settings: toJson(settingsForPerson(services, person, settings)),
    members: asObjects(state.members).map((member) => memberCells(member, person)),
  };
}

export function memberCells({ member_id, kind, role, joined_at, left_at }: JsonObject, person: string): JsonObject {
  return { member_id: idForPerson(person, asText(member_id)), kind, role, joined_at, left_at };
}

/** Of an agent that runs on the member's own PC, that PC needs all, its instructions too. */
function agentForm({ org }: Services, state: JsonObject, { person, deviceId }: Reader): JsonObject {
  const view = (id: unknown) => (typeof id === 'string' ? idForPerson(person, id) : null);
  const names = ['id', 'name', 'role', 'avatar', 'manager_id', 'team', 'mode', 'status', 'device_id'];
  return {
    ...(state.device_id === deviceId
      ? { ...state, instructions: org.instructions(asText(state.id)) }
      : pick(state, [...names, 'created_at', 'updated_at', 'archived_at'])),
    created_by: view(state.created_by),
    person_manager_id: view(state.person_manager_id),
  };
}

const taskColumns = [
  ...[
    'id',
    'conversation_id',
    'message_id',
    'parent_id',
    'kind',
    'title',
    'notes',
    'status',
    'assignee_kind',
    'priority',
  ],
  ...[
    'at',
    'minutes',
    'depends_on',
    'done_when',
    'widget',
    'result',
    'sort',
    'created_at',
    'updated_at',
    'completed_at',
  ],
  ...['private', 'source', 'files'],
];

/** Neither the title that its chat once had, nor what the task itself said before. */
function taskForm(services: Services, state: JsonObject, { person }: Reader): JsonObject {
  const shown = taskForPerson(services, person, taskFromRow(state));
  const { changes: _, ...ledger } = shown.ledger;
  const isFromChat = originChatId(shown.origin) !== undefined;
  return {
    ...pick(state, taskColumns),
    assignee_id: orNull(shown.assigneeId),
    created_by: shown.createdBy,
    assigned_by: orNull(shown.assignedBy),
    waiting_on: shown.waitingOn ? toJson(shown.waitingOn) : null,
    ledger: toJson(ledger),
    source_label: isFromChat ? null : orNull(shown.origin?.label),
  };
}

const lineColumns = [
  ...[
    'id',
    'conversation_id',
    'author_kind',
    'kind',
    'attachments',
    'priority',
    'reply_to',
    'task_id',
    'state',
    'silent',
  ],
  ...['created_at', 'edited_at'],
];

function lineForm(services: Services, state: JsonObject, { person }: Reader): JsonObject {
  const { authorId, body, mentions, meta } = messageForPerson(services, person, messageFromRow(state));
  return { ...pick(state, lineColumns), author_id: authorId, body, mentions: toJson(mentions), meta: toJson(meta) };
}

export function pick(state: JsonObject, names: readonly string[]): JsonObject {
  return Object.fromEntries(names.flatMap((name) => (state[name] === undefined ? [] : [[name, state[name]]])));
}
