import { hasMember } from '../../../common/chats/members.ts';
import { jsonObject, toJson } from '../../../common/columns.ts';
import { crossesTo } from '../../../common/devices/crossings.ts';
import { humanId, isCompanyRoom, ownerEntryId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { changeable } from '../../../common/methods/task-fields.ts';
import type { Member } from '../../../common/records/conversation.ts';
import { metaFields } from '../../../common/records/line-columns.ts';
import { kindOf, type Message, type MessageMeta, messageFromRow } from '../../../common/records/message.ts';
import { columnsThat } from '../../../common/records/shared-columns.ts';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { sourceChatId, type Task, taskFromRow } from '../../../common/records/task.ts';
import { parseStamp } from '../../../common/stamps.ts';
import type { Services } from '../../services.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { heldAgent } from './company-agent-held.ts';
import type { CompanyRecords } from './company-records.ts';
import { pick } from './record-for-member.ts';

type Needs = Pick<Services, 'db' | 'numbers' | 'agents' | 'chats' | 'tasks' | 'people'>;

/** What a member's PC hands to a PC of the company: what the member said and did in its chats and tasks. */
export function toCompany(
  services: Needs,
  company: CompanyRecords,
  unit: SyncUnitWire,
  to: SyncPeer,
  user: number,
): SyncUnitWire | undefined {
  const { k, v, s } = unit;
  // A removal here is this PC's own matter, and what came from the company is there.
  if (!s || parseStamp(v)?.user !== user) return undefined;
  const handed = crossesTo(k, 'company') && handedForms[k]?.(services, company, { ...unit, s }, to);
  return handed ? { ...unit, s: handed } : undefined;
}

type Handed = (
  services: Needs,
  company: CompanyRecords,
  unit: SyncUnitWire & { s: JsonObject },
  to: SyncPeer,
) => JsonObject | undefined;

const lineColumns = [
  'id',
  'conversation_id',
  'author_id',
  'author_kind',
  'kind',
  'body',
  'attachments',
  'mentions',
  'priority',
  'reply_to',
  'state',
  'silent',
  'created_at',
  'edited_at',
];

function broughtAlong(by: 'person' | 'agent'): string[] {
  return Object.entries(metaFields).flatMap(([name, { fromMember }]) =>
    fromMember !== 'none' && fromMember.by === by ? name : [],
  );
}

const lineOf: Handed = (services, company, { id, s }, to) => {
  const line = messageFromRow({ ...s, id });
  const held = heldAgent(line);
  const [chatId, authorId] = [line.conversationId, held ?? line.authorId];
  const meta = jsonObject<MessageMeta>(s.meta) ?? {};
  // The answer to a to-do goes with that to-do. Any other is a reply to the line that asks.
  const isHanded = kindOf(line).fromMember && (line.kind !== 'answer' || meta.answer?.taskId === undefined);
  const isSaid = (held || (isHanded && s.state === 'final')) && hasMember(services.chats.members(chatId), authorId);
  if (!isSaid || !speaksHere(services, company, authorId) || !isCompanyChat(services, company, chatId, to))
    return undefined;
  if (isSaidAmongOwn(services, company, { conversationId: chatId, createdAt: Number(s.created_at) })) return undefined;
  if (held) {
    const said = { author_id: held, author_kind: 'agent', kind: 'status', body: '', state: 'final' };
    return { ...pick(s, ['id', 'conversation_id', 'created_at']), ...said };
  }
  const isPersons = authorId === humanId;
  const readThere = isPersons ? undefined : newestRead(services, chatId, authorId);
  const brought = pick({ ...meta }, broughtAlong(isPersons ? 'person' : 'agent'));
  return { ...pick(s, lineColumns), kind: 'text', meta: toJson({ ...brought, readThere }) };
};

/** Or the agent would answer it once more on the company's PC. */
function newestRead({ db }: Pick<Services, 'db'>, chatId: string, agentId: string): string | undefined {
  const sql = `SELECT m.id FROM members r JOIN messages m USING (conversation_id)
    WHERE r.conversation_id = ? AND r.member_id = ? AND m.seq <= r.read_seq AND m.author_id <> r.member_id
    ORDER BY m.seq DESC LIMIT 1`;
  return db.get<{ id: string }>(sql, [chatId, agentId])?.id;
}

function speaksHere({ agents }: Pick<Services, 'agents'>, company: CompanyRecords, authorId: string): boolean {
  if (authorId === humanId) return true;
  const agent = agents.get(authorId);
  return agent?.archivedAt === undefined && !agent?.deviceId && company.has({ k: 'agents', id: authorId });
}

/** The company itself changes what it knows of a chat. */
const chatOf: Handed = (services, company, { k, id, s }) =>
  company.has({ k, id }) || !isWithCompany(services, company, id)
    ? undefined
    : pick(s, ['id', 'title', 'title_named', 'settings', 'created_at', 'members']);

const taskColumns = [
  ...Object.keys({ ...changeable, ...columnsThat('tasks', { member: 'ask' }) }),
  'id',
  'conversation_id',
  'kind',
  'status',
  'result',
  'sort',
  'created_at',
  'source',
];

/** Of a task that the company knows only what was changed here, or it would open again what it has finished. */
const taskOf: Handed = (services, company, unit, to) => {
  const { k, id, s } = unit;
  const task = taskFromRow({ ...s, id });
  const { assigneeKind, assigneeId, private: isPrivate } = task;
  const isHeldHere = assigneeKind === 'human' && assigneeId === undefined;
  const cells = company.received({ k, id })?.cells;
  if (!cells) {
    if (!isHeldHere || isPrivate || isOwnAgent(services, company, task.createdBy)) return undefined;
    return isCompanyChat(services, company, sourceChatId(task) ?? '', to) ? pick(s, taskColumns) : undefined;
  }
  if (!company.goesThrough({ k, id }, to)) return undefined;
  const changed = Object.keys(cells).filter((name) => s[name] !== cells[name]);
  // Ended before this PC heard that it had changed hands: the company says what becomes of that.
  if (!isHeldHere && !changed.includes('status')) return undefined;
  return { id, ...pick(s, [...changed, 'times']), ...(changed.includes('status') && pick(s, ['result'])) };
};

/** The member's own task, from a chat of the company or with it. */
export function isTaskWithCompany(
  services: Pick<Services, 'numbers' | 'agents' | 'chats' | 'tasks' | 'people'>,
  company: CompanyRecords,
  { assigneeKind, assigneeId, conversationId, origin, private: isPrivate, createdBy }: Task,
): boolean {
  const chatId = sourceChatId({ conversationId, origin }) ?? '';
  const isOwn = assigneeKind === 'human' && assigneeId === undefined && !isPrivate;
  // What an agent of their own asks of the member is between those two.
  return (
    isOwn &&
    !isOwnAgent(services, company, createdBy) &&
    (company.has({ k: 'conversations', id: chatId }) || isWithCompany(services, company, chatId))
  );
}

function isCompanyChat(
  services: Pick<Services, 'numbers' | 'chats' | 'tasks' | 'people'>,
  company: CompanyRecords,
  chatId: string,
  to: SyncPeer,
): boolean {
  // The company opens the room of its task once something is said there.
  const origin = ['conversations', 'tasks'].map((k) => ({ k, id: chatId })).find((record) => company.has(record));
  return origin ? company.goesThrough(origin, to) : isWithCompany(services, company, chatId);
}

/**
 * A chat that the member started with people or agents of the company, and in which nobody else ever was. One that began
 * without the company stays the member's own, whoever is in it now.
 */
export function isWithCompany(
  services: Pick<Services, 'numbers' | 'chats' | 'tasks' | 'people'>,
  company: CompanyRecords,
  chatId: string,
): boolean {
  if (isCompanyRoom(chatId) || services.tasks.repo.get(chatId)?.private) return false;
  const { conversationStore } = services.chats;
  const { createdAt = 0 } = conversationStore.get(chatId) ?? {};
  const everybody = conversationStore.members(chatId, true);
  const others = everybody.filter(({ memberId }) => memberId !== humanId);
  const isHere = ({ leftAt }: Member) => leftAt === undefined;
  if (!others.some(isHere) || !everybody.some((member) => member.memberId === humanId && isHere(member))) return false;
  return (
    others.some(({ joinedAt }) => joinedAt <= createdAt) &&
    others.every((member) => isOfCompany(services, company, member))
  );
}

function isOfCompany(
  { numbers, people }: Pick<Services, 'numbers' | 'people'>,
  company: CompanyRecords,
  { memberId, kind, leftAt }: Member,
): boolean {
  if (kind === 'agent') return company.has({ k: 'agents', id: memberId });
  if (kind !== 'human') return false;
  const isThere = () => leftAt !== undefined || numbers.userOf(memberId)?.status === 'active';
  return memberId === ownerEntryId || (!people.repo.get(memberId) && isThere());
}

/** On a member's PC: whether the company has the chat, or gets it. All others are the member's own. */
export function isForCompany(
  services: Pick<Services, 'numbers' | 'agents' | 'chats' | 'tasks' | 'people'>,
  company: CompanyRecords,
  chatId: string,
): boolean {
  if (['conversations', 'tasks'].some((k) => company.has({ k, id: chatId }))) return true;
  const task = services.tasks.repo.get(chatId);
  return isWithCompany(services, company, chatId) || (task !== undefined && isTaskWithCompany(services, company, task));
}

/** What a member says where an agent of their own listens is said to that agent, also in the room of a company's task. */
export function isSaidAmongOwn(
  services: Pick<Services, 'chats' | 'agents'>,
  company: CompanyRecords,
  { conversationId, createdAt }: Pick<Message, 'conversationId' | 'createdAt'>,
): boolean {
  return services.chats.conversationStore
    .members(conversationId, true)
    .filter(({ joinedAt, leftAt = Infinity }) => joinedAt <= createdAt && createdAt < leftAt)
    .some(({ memberId }) => isOwnAgent(services, company, memberId));
}

/** Not every agent in a chat of the company is known here. */
function isOwnAgent({ agents }: Pick<Services, 'agents'>, company: CompanyRecords, id: string): boolean {
  return agents.get(id) !== undefined && !company.has({ k: 'agents', id });
}

const handedForms: Record<string, Handed> = { messages: lineOf, conversations: chatOf, tasks: taskOf };
