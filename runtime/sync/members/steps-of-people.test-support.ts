import { declineFromReason } from '../../../common/blocks/answers/decline.ts';
import { humanId } from '../../../common/ids.ts';
import { parseStamp } from '../../../common/stamps.ts';
import { isClosedStatus } from '../../../common/tasks/task-state.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { Services } from '../../services.ts';
import { writeChatNotes } from '../../storage/chats/chat-notes.ts';
import { companyPcOf } from '../../visibility/company-chats.ts';

interface Found {
  id: string;
  [column: string]: unknown;
}

/** With what somebody at a PC takes their next step. */
export interface Hand {
  services: Services;
  members: string[];
  /** Where agents may run; nothing for this PC. */
  devices: (string | undefined)[];
  /** A new word of this PC. `isHidden`: for its person alone. */
  word(isHidden?: boolean): string;
  chance(of: number): boolean;
  pick<Item>(items: readonly Item[]): Item | undefined;
  /** One of the rows. */
  find(sql: string, ...params: string[]): Found | undefined;
}

/** Each says what it did; nothing when there was nothing to do. */
export type Steps = Record<string, (hand: Hand) => unknown>;

const chat = "SELECT * FROM conversations WHERE id <> 'ch_default_company_room' ORDER BY rowid";
const task = 'SELECT * FROM tasks ORDER BY rowid';
const agent = 'SELECT * FROM agents WHERE archived_at IS NULL ORDER BY rowid';

export const ownerSteps: Steps = {
  chat({ services, members, word, chance, find }) {
    const people = members.filter(() => chance(2));
    const agentIds = chance(2) ? [find(agent)?.id ?? []].flat() : [];
    const settings = chance(4) ? ({ history: 'full' } as const) : {};
    const { id } = services.chats.create({ title: word(), agentIds, people, settings, createdBy: humanId });
    return `${id} with ${people}`;
  },
  say: ({ services, word, find }) => say(services, find(chat)?.id, word()),
  'say more': ({ services, word, find }) => say(services, find(chat)?.id, word()),
  edit({ services, word, find }) {
    const line = find("SELECT * FROM messages WHERE author_id = 'human' AND kind = 'text' ORDER BY rowid");
    return line && services.chats.edit(line.id, word(), humanId).id;
  },
  unsay({ services, find, chance }) {
    const line = find("SELECT * FROM messages WHERE author_id = 'human' AND kind = 'text' ORDER BY rowid");
    if (!line || !chance(3)) return undefined;
    services.chats.removeMessage(line.id, humanId);
    return line.id;
  },
  rename({ services, word, find }) {
    const found = find(chat);
    return found && services.chats.update(found.id, { title: word() }, humanId).id;
  },
  join({ services, members, pick, find }) {
    const [found, who] = [find(chat), pick(members)];
    if (found && who) services.chats.setMembers(found.id, { add: [who] }, humanId);
    return found && `${who} to ${found.id}`;
  },
  leave({ services, find }) {
    const sql = "SELECT *, conversation_id AS id FROM members WHERE member_id LIKE 'per%' AND left_at IS NULL";
    const found = find(sql);
    if (found) services.chats.setMembers(found.id, { remove: [String(found.member_id)] }, humanId);
    return found && `${found.member_id} from ${found.id}`;
  },
  /** Somebody leads the company for a while. */
  lead({ services, members: [id = ''] }) {
    const { role, status } = services.people.require(id);
    return status === 'revoked'
      ? undefined
      : `${id} ${services.people.save({ id, role: role === 'ceo' ? 'member' : 'ceo' }).role}`;
  },
  hire: ({ services, word }) => services.agents.create({ name: word(), createdBy: humanId }).id,
  'call it': ({ services, word, find }) => {
    const found = find(agent);
    return found && services.agents.update(found.id, { name: word() }).id;
  },
  place({ services, devices, pick, find }) {
    const [found, deviceId] = [find(agent), pick(devices)];
    if (found) services.agents.update(found.id, { deviceId });
    return found && `${found.id} to ${deviceId}`;
  },
  task({ services, members, word, pick, chance, find }) {
    const conversationId = chance(2) ? find(chat)?.id : undefined;
    const parentId = chance(4) ? find("SELECT * FROM tasks WHERE kind = 'quest'")?.id : undefined;
    const assigneeId = pick([undefined, ...members.filter((id) => services.people.get(id)?.status !== 'revoked')]);
    const kind = chance(3) && !parentId ? 'quest' : 'todo';
    const holder = { assigneeKind: 'human', assigneeId } as const;
    return services.tasks.create({ title: word(), createdBy: humanId, conversationId, parentId, kind, ...holder }).id;
  },
  async give({ services, members, pick, find }) {
    const [found, to = ''] = [find(task), pick(['me', ...members])];
    if (found) await services.tasks.give(found.id, to === 'me' ? humanId : to, humanId);
    return found && `${found.id} to ${to}`;
  },
  'word it': ({ services, word, find }) => {
    const found = find(task);
    return found && services.tasks.update(found.id, { title: word() }, humanId).id;
  },
  finish: ({ services, word, find }) => {
    const found = find(task);
    return found && services.tasks.finish(found.id, { status: 'done', summary: word() }, humanId).id;
  },
  'drop task': ({ services, find, chance }) => {
    const found = chance(2) ? find(task) : undefined;
    if (found) services.tasks.remove(found.id, humanId);
    return found?.id;
  },
  'drop chat': ({ services, find, chance }) => {
    const found = chance(3) ? find(chat) : undefined;
    if (found) services.chats.remove(found.id);
    return found?.id;
  },
  note({ services, word, find }) {
    const found = find(chat);
    if (found) writeChatNotes(services, found.id, word(), humanId);
    return found?.id;
  },
};

const ownChat = `SELECT c.* FROM conversations c JOIN members m ON m.conversation_id = c.id
  WHERE m.member_id = 'human' AND m.left_at IS NULL AND c.id <> 'ch_default_company_room' ORDER BY c.rowid`;
const ownTask = "SELECT * FROM tasks WHERE assignee_kind = 'human' AND assignee_id IS NULL ORDER BY rowid";
const isPrivate = "NOT EXISTS (SELECT 1 FROM members WHERE conversation_id = c.id AND member_id = 'owner')";

/** On their own PC. */
export const memberSteps: Steps = {
  'say privately'({ services, word }) {
    const { id } = services.agents.create({ name: word(true), createdBy: humanId });
    const own = services.chats.create({ title: word(true), agentIds: [id], createdBy: humanId });
    return say(services, own.id, word(true));
  },
  /** One of the company's agents takes the place of their own, if the page lets it. */
  replace({ services, word, find }) {
    const found = find(`SELECT m.*, conversation_id AS id FROM members m WHERE kind = 'agent' AND left_at IS NULL
      AND member_id NOT IN (SELECT substr(key, 8) FROM kv WHERE ns = 'sync.origin') ORDER BY conversation_id`);
    const next = found && find("SELECT substr(key, 8) AS id FROM kv WHERE ns = 'sync.origin' AND key LIKE 'agents/%'");
    if (!next) return undefined;
    services.chats.setMembers(found.id, { add: [next.id] }, humanId);
    services.chats.setMembers(found.id, { remove: [String(found.member_id)] }, humanId);
    return say(services, found.id, word(true));
  },
  'plan privately'({ services, word, chance, find }) {
    const conversationId = chance(2) ? find(ownChat)?.id : undefined;
    const to = { assigneeKind: 'human', createdBy: humanId, conversationId } as const;
    const { id } = services.tasks.create({ ...to, title: word(true), private: true });
    return say(services, ensureTaskRoom(services, id, humanId).id, word(true));
  },
  say: ({ services, word, find }) => sayOpenly(services, find(ownChat), word),
  'say more': ({ services, word, find }) => sayOpenly(services, find(ownChat), word),
  'say again': ({ services, word, find }) => sayOpenly(services, find(ownChat), word),
  edit({ services, word, find }) {
    const line = find(`SELECT l.* FROM messages l JOIN conversations c ON c.id = l.conversation_id
      WHERE l.author_id = 'human' AND l.kind = 'text' AND NOT (${isPrivate}) ORDER BY l.rowid`);
    const isHidden = line && services.tasks.repo.get(String(line.conversation_id))?.private;
    return line && services.chats.edit(line.id, word(isHidden), humanId).id;
  },
  'word it': ({ services, word, find }) => {
    const found = find(ownTask);
    return found && services.tasks.update(found.id, { title: word(found.private === 1) }, humanId).id;
  },
  finish: ({ services, word, find }) => {
    const found = find(ownTask);
    // What they have declined, for one, is over.
    if (!found || isClosedStatus(services.tasks.require(found.id).status)) return undefined;
    const summary = word(found.private === 1);
    return services.tasks.finish(found.id, { status: 'done', summary }, humanId).id;
  },
  decline({ services, word, find }) {
    const found = find(ownTask.replace('ORDER BY', "AND created_by = 'owner' AND status = 'open' ORDER BY"));
    const answer = found && declineFromReason(word());
    return found && services.tasks.answer({ taskId: found.id, answer, by: humanId, decline: true }) && found.id;
  },
  task({ services, word, find }) {
    const found = find(`${ownChat.replace('ORDER BY', `AND NOT (${isPrivate}) ORDER BY`)}`);
    const holder = { assigneeKind: 'human' } as const;
    return (
      found && services.tasks.create({ title: word(), createdBy: humanId, conversationId: found.id, ...holder }).id
    );
  },
  pin({ services, find }) {
    const found = find(ownChat);
    return found && services.chats.update(found.id, { pinned: !found.pinned }, humanId).id;
  },
};

function say(services: Services, conversationId: string | undefined, body: string): string | undefined {
  return (
    conversationId && `${services.chats.send({ conversationId, authorId: humanId, body }).id} in ${conversationId}`
  );
}

/** Their own chats are those that their PC has numbered and nobody else is in, but for the rooms that tasks have or had. */
function sayOpenly(services: Services, found: Found | undefined, word: Hand['word']): string | undefined {
  if (!found) return undefined;
  const isOwn = parseStamp(found.id)?.device === services.numbers.self()?.device && !companyPcOf(services, found.id);
  const people = services.chats.members(found.id).filter(({ kind }) => kind === 'human');
  const task = services.tasks.repo.get(found.id);
  return say(services, found.id, word(task ? task.private : isOwn && people.length === 1));
}
