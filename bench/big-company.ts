import { humanId, newId } from '../common/ids.ts';
import { indexText } from '../common/text/unparted-words.ts';
import { minuteMs, secondMs } from '../common/time/durations.ts';
import { ensureUserNumber } from '../runtime/numbers/ensure-user-number.ts';
import { newRecordId } from '../runtime/numbers/new-record-id.ts';
import type { Database } from '../runtime/storage/database.ts';

const bigCompanySize = { agents: 20, chats: 1000, messages: 100_000, tasks: 10_000 };

export interface BigCompany {
  agents: string[];
  /** The first holds a tenth of all messages. */
  chats: string[];
  tasks: string[];
}

const words = `invoice offer customer launch budget draft review meeting contract shipping supplier campaign newsletter
  report deadline website design payment refund schedule Größe Übersicht café the a for with before after please check
  send update is was next week today tomorrow and`.split(/\s+/);

/**
 * Fills a company as long use would have, with full-text rows, up to `now`. The ids are stamps when the database
 * belongs to a built container. Every line is read.
 */
export function fillBigCompany(db: Database, size = bigCompanySize, now = Date.now()): BigCompany {
  const start = now - size.messages * minuteMs;
  return db.tx(() => {
    const agents = Array.from({ length: size.agents }, (_, n) => addAgent(db, n, start));
    const chats = Array.from({ length: size.chats }, (_, n) => ({
      id: addChat(db, n, agents[n % agents.length]!, start),
      agent: agents[n % agents.length]!,
      seq: 0,
    }));
    for (let n = 0; n < size.messages; n++) {
      const chat = chats[n % 10 === 0 ? 0 : Math.floor(n / 10) % chats.length]!;
      addMessage(db, chat, ++chat.seq, sentence(n, 8 + (n % 30)), start + n * minuteMs);
    }
    db.exec(`
      UPDATE conversations SET last_seq = last.seq, last_message_at = last.at, updated_at = last.at
      FROM (SELECT conversation_id, max(seq) AS seq, max(created_at) AS at FROM messages GROUP BY 1) AS last
      WHERE last.conversation_id = conversations.id;
      UPDATE members SET read_seq = (SELECT last_seq FROM conversations WHERE id = conversation_id);`);
    const tasks = Array.from({ length: size.tasks }, (_, n) => addTask(db, n, chats[n % chats.length]!, start));
    return { agents, chats: chats.map(({ id }) => id), tasks };
  });
}

/** Fills an empty chat with read lines. */
export function addLines(db: Database, chat: { id: string; agent: string }, count: number, now: number): void {
  db.tx(() => {
    for (let n = 1; n <= count; n++) addMessage(db, chat, n, sentence(n, 8 + (n % 30)), now - (count - n) * secondMs);
    db.run('UPDATE conversations SET last_seq = ?, last_message_at = ? WHERE id = ?', [count, now, chat.id]);
    db.run('UPDATE members SET read_seq = ? WHERE conversation_id = ?', [count, chat.id]);
  });
}

/** The same text for the same seed; `ref<seed>` is a word that no other has. */
function sentence(seed: number, length: number): string {
  let state = seed + 1;
  const pick = () => {
    state = (state * 48_271) % 2_147_483_647;
    return words[state % words.length];
  };
  return `${Array.from({ length }, pick).join(' ')} ref${seed}.`;
}

function addAgent(db: Database, n: number, at: number): string {
  const id = newRecordId(db, 'ag', at, humanId);
  db.run(
    `INSERT INTO agents (id, name, role, avatar, created_by, created_at, updated_at)
     VALUES (:id, :name, 'Assistant', '{"kind":"initials","value":"A"}', :humanId, :at, :at)`,
    { id, name: `Agent ${n + 1}`, humanId, at },
  );
  ensureUserNumber(db, id, 'ai', at);
  return id;
}

function addChat(db: Database, n: number, agent: string, at: number): string {
  const id = newRecordId(db, 'ch', at, humanId);
  db.run(
    `INSERT INTO conversations (id, title, title_named, created_by, created_at, updated_at)
     VALUES (:id, :title, 1, :humanId, :at, :at)`,
    { id, title: sentence(n, 2), humanId, at },
  );
  db.run(
    `INSERT INTO members (conversation_id, member_id, kind, role, joined_at)
     VALUES (:id, :humanId, 'human', 'member', :at), (:id, :agent, 'agent', 'lead', :at)`,
    { id, humanId, agent, at },
  );
  return id;
}

function addMessage(db: Database, chat: { id: string; agent: string }, seq: number, body: string, at: number): void {
  const id = newId('msg', at);
  const [author, kind] = seq % 2 === 1 ? [humanId, 'human'] : [chat.agent, 'agent'];
  const { lastInsertRowid } = db.run(
    `INSERT INTO messages (id, conversation_id, seq, author_id, author_kind, body, mentions, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    [id, chat.id, seq, author, kind, body, JSON.stringify(seq % 10 === 1 ? [chat.agent] : []), at],
  );
  const sql = 'INSERT INTO messages_fts (rowid, message_id, conversation_id, text) VALUES (?, ?, ?, ?)';
  db.run(sql, [lastInsertRowid, id, chat.id, indexText(body)]);
}

/** Every third is the owner's; of eleven, ten are done. */
function addTask(db: Database, n: number, chat: { id: string; agent: string }, start: number): string {
  const at = start + n * minuteMs;
  const id = newRecordId(db, 'task', at, chat.agent);
  const [title, notes] = [sentence(n, 5), sentence(n, 20)];
  const [kind, assignee] = n % 3 === 0 ? ['human', null] : ['agent', chat.agent];
  const [status, completedAt] = n % 11 === 0 ? ['open', null] : ['done', at];
  const { lastInsertRowid } = db.run(
    `INSERT INTO tasks (id, conversation_id, title, notes, status, assignee_kind, assignee_id, created_by, source,
       source_label, sort, created_at, updated_at, completed_at)
     VALUES (:id, :chat, :title, :notes, :status, :kind, :assignee, :agent, 'chat:' || :chat,
       'Chat', :n, :at, :at, :completedAt)`,
    { id, chat: chat.id, title, notes, status, kind, assignee, agent: chat.agent, n, at, completedAt },
  );
  const text = indexText(`${title} ${notes}`);
  db.run('INSERT INTO tasks_fts (rowid, task_id, text) VALUES (?, ?, ?)', [lastInsertRowid, id, text]);
  return id;
}
