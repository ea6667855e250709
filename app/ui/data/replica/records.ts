// A PC's rows as records of the page. A row that lacks what the page cannot do without gives none.
import { intToBool } from '../../../../common/columns.ts';
import { humanId } from '../../../../common/ids.ts';
import { asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import { type Agent, agentFromRow } from '../../../../common/records/agent.ts';
import {
  type ChatSummary,
  type Conversation,
  conversationFromRow,
  type Member,
  memberFromRow,
} from '../../../../common/records/conversation.ts';
import { messageFromRow } from '../../../../common/records/message.ts';
import { type Person, personFromRow } from '../../../../common/records/person.ts';
import { isTime } from '../../../../common/records/read-sync-unit.ts';
import { type Task, taskFromRow } from '../../../../common/records/task.ts';
import type { Line } from '../lines/line.ts';

/** A line up to which the person has read, and when that was written, as far as its PC says so. */
export interface ReadMark {
  id: string;
  at?: number;
  /** Earlier lines that they have not read. */
  left?: readonly string[];
}

export interface StoredChat extends Conversation, Pick<ChatSummary, 'ofCompany'> {
  /** Those who left, too. */
  members: Member[];
  /** How far the person had read when the row was sent. */
  read?: ReadMark;
  /** The task itself may be too old for a phone. */
  isTaskRoom: boolean;
}

type Columns = Record<string, 'string' | 'number'>;

const dated: Columns = { created_at: 'number', updated_at: 'number' };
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
  rev: 'number',
  ...dated,
};

export function chatOf(id: string, given: JsonObject): StoredChat | undefined {
  const row = soundRow(id, given, { title: 'string', ...dated });
  if (!row) return undefined;
  const members = asObjects(row.members)
    .map((member) => soundRow(id, member, { member_id: 'string' }))
    .filter((member) => member !== undefined);
  const person = members.find((member) => member.member_id === humanId);
  const readId = asText(person?.read_id);
  return {
    ...conversationFromRow(row),
    ...ofCompany(row),
    members: members.map((member) => memberFromRow({ ...member, conversation_id: id })),
    read: readId ? { id: readId } : undefined,
    isTaskRoom: intToBool(row.is_task_room),
  };
}

/** The person's own, among those of a chat's "reads". */
export function readMarkOf(row: JsonObject | null): ReadMark | undefined {
  const marks: unknown[] = Array.isArray(row?.reads) ? row.reads : [];
  const own = marks.find((mark) => Array.isArray(mark) && mark[0] === humanId && typeof mark[1] === 'string');
  if (!Array.isArray(own)) return undefined;
  return { id: own[1], at: isTime(own[2]) ? own[2] : undefined, left: Array.isArray(own[3]) ? own[3].map(asText) : [] };
}

export function lineOfRecord(id: string, given: JsonObject): Line | undefined {
  const row = soundRow(id, given, lineColumns);
  if (!row) return undefined;
  const line = replicaSeq(messageFromRow(row));
  const attachments = line.attachments.filter((file) => typeof file?.fileId === 'string');
  return { ...line, attachments, mentions: line.mentions.filter((member) => typeof member === 'string') };
}

export function taskOf(id: string, given: JsonObject): Task | undefined {
  const row = soundRow(id, given, taskColumns);
  return row && { ...taskFromRow(row), ...ofCompany(row) };
}

export function agentOf(id: string, given: JsonObject): Agent | undefined {
  const row = soundRow(id, given, { name: 'string', ...dated });
  return row && agentFromRow(row);
}

export function personOf(id: string, given: JsonObject): Person | undefined {
  const row = soundRow(id, given, { name: 'string', ...dated });
  return row && personFromRow(row);
}

/** Rows of agents are read so by `agentFromRow`. */
function ofCompany(row: JsonObject): { ofCompany?: true } {
  return intToBool(row.of_company) ? { ofCompany: true } : {};
}

/** Each PC numbers a chat's lines for itself, so here they stand by their time. */
export function replicaSeq<Numbered extends { seq: number; createdAt: number }>(line: Numbered): Numbered {
  return line.seq === line.createdAt ? line : { ...line, seq: line.createdAt };
}

/** The row with its id and without impossible times; nothing when it lacks one of the columns. */
function soundRow(id: string, row: JsonObject, columns: Columns): JsonObject | undefined {
  const sound = Object.fromEntries(
    Object.entries(row).map(([column, value]) => [column, /(^|_)at$/.test(column) && !isTime(value) ? null : value]),
  );
  const isWhole = Object.entries(columns).every(([column, type]) => typeof sound[column] === type);
  return isWhole ? { ...sound, id } : undefined;
}
