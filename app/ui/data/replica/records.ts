// A PC's rows as records of the page. A row that lacks what the page cannot do without gives none.
import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { type Agent, agentFromRow } from '../../../../common/records/agent.ts';
import {
  type Conversation,
  conversationFromRow,
  type Member,
  memberFromRow,
} from '../../../../common/records/conversation.ts';
import { messageFromRow } from '../../../../common/records/message.ts';
import { type Person, personFromRow } from '../../../../common/records/person.ts';
import { type Task, taskFromRow } from '../../../../common/records/task.ts';
import type { Line } from '../lines/line.ts';

export interface StoredChat extends Conversation {
  members: Member[];
  /** The line up to which the person had read when the row was sent. */
  readId?: string;
}

type Columns = Record<string, 'string' | 'number'>;

const lineColumns: Columns = {
  conversation_id: 'string',
  author_id: 'string',
  author_kind: 'string',
  kind: 'string',
  body: 'string',
  state: 'string',
  created_at: 'number',
};
const taskColumns: Columns = {
  title: 'string',
  notes: 'string',
  status: 'string',
  assignee_kind: 'string',
  created_at: 'number',
  rev: 'number',
};

export function chatOf(id: string, row: JsonObject): StoredChat | undefined {
  if (!has(row, { title: 'string', created_at: 'number' })) return undefined;
  const members = listOf(row.members).filter((member) => isPlainObject(member) && has(member, { member_id: 'string' }));
  const person = members.find((member) => member.kind === 'human' && typeof member.read_id === 'string');
  return {
    ...conversationFromRow({ ...row, id }),
    members: members.map((member) => memberFromRow({ ...member, conversation_id: id })),
    readId: person ? String(person.read_id) : undefined,
  };
}

export function lineOf(id: string, row: JsonObject): Line | undefined {
  return has(row, lineColumns) ? replicaSeq(withSoundLists(messageFromRow({ ...row, id }))) : undefined;
}

export function taskOf(id: string, row: JsonObject): Task | undefined {
  return has(row, taskColumns) ? taskFromRow({ ...row, id }) : undefined;
}

export function agentOf(id: string, row: JsonObject): Agent | undefined {
  return has(row, { name: 'string', created_at: 'number' }) ? agentFromRow({ ...row, id }) : undefined;
}

export function personOf(id: string, row: JsonObject): Person | undefined {
  return has(row, { name: 'string', created_at: 'number' }) ? personFromRow({ ...row, id }) : undefined;
}

/** Each PC numbers a chat's lines for itself, so here they stand by their time. */
export function replicaSeq<Numbered extends { seq: number; createdAt: number }>(line: Numbered): Numbered {
  return line.seq === line.createdAt ? line : { ...line, seq: line.createdAt };
}

export function listOf(value: unknown): JsonObject[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'object' && item !== null) : [];
}

function withSoundLists(line: Line): Line {
  const attachments = line.attachments.filter((file) => typeof file?.fileId === 'string');
  return { ...line, attachments, mentions: line.mentions.filter((id) => typeof id === 'string') };
}

function has(row: JsonObject, columns: Columns): boolean {
  return Object.entries(columns).every(([column, type]) => typeof row[column] === type);
}
