import type { Row } from '../../../common/columns.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { ensureUserNumber } from '../../numbers/ensure-user-number.ts';
import { newRecordId } from '../../numbers/new-record-id.ts';
import { readChatNotes, writeChatNotes } from '../../storage/chats/chat-notes.ts';
import { ConversationStore } from '../../storage/chats/conversation-store.ts';
import type { Database, SqlValue } from '../../storage/database.ts';
import { EventBus } from '../../storage/event-bus.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import type { PlayedPc } from './played-pc.test-support.ts';

interface Word {
  record: string;
  word: string;
  /** The one that its writer saw. */
  over: string;
  pc: PlayedPc;
  /** By the one true clock, whatever that of the PC says. */
  time: number;
  isLost?: boolean;
}

interface Membership {
  chat: string;
  who: string;
  isIn: boolean;
  pc: PlayedPc;
  isLost?: boolean;
}

const removed = 'removed';
const wordColumns = {
  conversations: 'title',
  agents: 'name',
  tasks: 'title',
  messages: 'body',
  chat_notes: 'text',
} as const;
type Table = keyof typeof wordColumns;
/** Changed by themselves, beside the word of the record: in a column, or in a field of one. */
const besides: Partial<Record<Table, readonly string[]>> = {
  tasks: ['notes', 'done_when', 'ledger.askedIn'],
  agents: ['role'],
  conversations: ['settings.namedBy', 'settings.image'],
};

/**
 * What people do on the PCs. Each write puts a new word over the one it saw. Ids move when PCs agree on their numbers, so a
 * record is known by the time of its making, which is its own alone.
 */
export class RandomWork {
  static readonly acts = {
    chat: 3,
    say: 8,
    'edit line': 3,
    'remove line': 1,
    'rename chat': 3,
    join: 4,
    leave: 2,
    'remove chat': 1,
    hire: 2,
    'change boss': 2,
    task: 3,
    'edit task': 3,
    'edit beside': 8,
    'say the same': 3,
    'remove task': 1,
    notes: 2,
  };
  /** How much was written. */
  count = 0;
  /** The true time, and whether the clock of the PC that works now says another one. */
  time = 0;
  isClockWrong = false;
  /** The records of which nobody can say what was changed last, since a clock was wrong then. */
  readonly #misdated = new Set<string>();
  readonly #words: Word[] = [];
  readonly #memberships: Membership[] = [];
  readonly #chatOf = new Map<string, string>();
  #made = 0;

  /** What was done, or nothing where it can't be. */
  act(act: string, pc: PlayedPc, a: number, b: number, c: number): string | undefined {
    const { db } = pc;
    const now = pc.now();
    this.count++;
    switch (act) {
      case 'chat': {
        const id = newRecordId(db, 'ch', now, this.#somebody(pc, a));
        const at = this.#born();
        insertRows(db, 'conversations', { id, title: this.#write(pc, `conversations/${at}`, ''), created_at: at });
        insertRows(db, 'members', { conversation_id: id, member_id: 'human', kind: 'human', joined_at: now });
        return id;
      }
      case 'say': {
        const chat = this.#pick(pc, 'conversations', a);
        if (!chat) return undefined;
        const at = this.#born();
        this.#chatOf.set(`messages/${at}`, `conversations/${chat.created_at}`);
        const body = this.#write(pc, `messages/${at}`, '');
        insertRows(db, 'messages', {
          id: `m${at}`,
          conversation_id: String(chat.id),
          seq: nextSeq(db, String(chat.id)),
          body,
          created_at: at,
        });
        return `${body} in ${chat.id}`;
      }
      case 'edit line':
        return this.#edit(pc, 'messages', this.#pick(pc, 'messages', a));
      case 'rename chat':
        return this.#edit(pc, 'conversations', this.#pick(pc, 'conversations', a));
      case 'edit task':
        return this.#edit(pc, 'tasks', this.#pick(pc, 'tasks', a));
      case 'edit beside':
        return this.#editBeside(pc, a, b, c);
      case 'remove line': {
        const line = this.#pick(pc, 'messages', a);
        if (!line) return undefined;
        this.#remove(pc, 'messages', line);
        db.run('DELETE FROM messages WHERE id = ?', [String(line.id)]);
        return String(line.id);
      }
      case 'join':
      case 'leave':
        return this.#changeMember(pc, a, `p${b % 3}`, act === 'join');
      case 'remove chat': {
        const chat = this.#pick(pc, 'conversations', a);
        if (!chat) return undefined;
        this.#remove(pc, 'conversations', chat);
        // Its tasks go on without it: whoever removes it changes them.
        for (const task of db.all('SELECT * FROM tasks WHERE conversation_id = ?', [String(chat.id)]))
          this.#edit(pc, 'tasks', task);
        removeChat(db, String(chat.id));
        return String(chat.id);
      }
      case 'hire': {
        const [boss, at] = [this.#pick(pc, 'agents', a), this.#born()];
        const creator = this.#somebody(pc, b);
        const id = newRecordId(db, 'ag', now, creator);
        const name = this.#write(pc, `agents/${at}`, '');
        db.tx(() => {
          insertRows(db, 'agents', { id, name, manager_id: orNull(boss?.id), created_by: creator, created_at: at });
          ensureUserNumber(db, id, 'ai', at);
        });
        return `${id} under ${boss?.id}`;
      }
      case 'change boss': {
        const [agent, boss] = [this.#pick(pc, 'agents', a), this.#pick(pc, 'agents', b)];
        if (!agent || !boss) return undefined;
        db.run('UPDATE agents SET manager_id = ? WHERE id = ?', [String(boss.id), String(agent.id)]);
        return `${boss.id} of ${this.#edit(pc, 'agents', agent)}`;
      }
      case 'task': {
        const [chat, parent] = [this.#pick(pc, 'conversations', a), c % 3 ? undefined : this.#pick(pc, 'tasks', b)];
        const [id, at] = [newRecordId(db, 'task', now, this.#somebody(pc, c)), this.#born()];
        const title = this.#write(pc, `tasks/${at}`, '');
        insertRows(db, 'tasks', {
          id,
          title,
          conversation_id: orNull(chat?.id),
          parent_id: orNull(parent?.id),
          created_at: at,
        });
        return `${id} in ${chat?.id}, part of ${parent?.id}`;
      }
      case 'say the same': {
        const [task, word] = [this.#pick(pc, 'tasks', a), `same${b % 2}`];
        if (!task || task.title === word) return undefined;
        // Where two write the same, nobody can say whose word it is.
        const [record, { time }] = [`tasks/${task.created_at}`, this];
        this.#words.push({ record, word, over: String(task.title), pc, time, isLost: true });
        db.run('UPDATE tasks SET title = ? WHERE id = ?', [word, String(task.id)]);
        return `${task.id}: ${word} over ${task.title}`;
      }
      case 'remove task': {
        const task = this.#pick(pc, 'tasks', a);
        if (!task) return undefined;
        const parts = `WITH RECURSIVE t (id) AS (SELECT ? UNION SELECT tasks.id FROM tasks JOIN t ON parent_id = t.id)
          SELECT * FROM tasks WHERE id IN (SELECT id FROM t)`;
        for (const part of db.all(parts, [String(task.id)])) this.#remove(pc, 'tasks', part);
        db.run('DELETE FROM tasks WHERE id = ?', [String(task.id)]);
        return String(task.id);
      }
      case 'notes': {
        const chat = this.#pick(pc, 'conversations', a);
        if (!chat) return undefined;
        const id = String(chat.id);
        const { text: old } = readChatNotes({ db }, id);
        const text = this.#write(pc, `chat_notes/${chat.created_at}`, old);
        const self = () => ({ id: pc.name });
        writeChatNotes({ db, bus: new EventBus(), clock: { now: () => now }, pcs: { self } }, id, text, 'human');
        return `${id}: ${text} over ${old}`;
      }
      default:
        throw new Error(`nobody knows how to ${act}`);
    }
  }

  /** What was written on that PC since, or everywhere, may be gone. */
  lose(pc: PlayedPc | undefined, since: number): void {
    for (const each of [...this.#words, ...this.#memberships]) {
      if (!pc || (each.pc === pc && (this.#at.get(each) ?? 0) > since)) each.isLost = true;
    }
  }

  readonly #at = new Map<Word | Membership, number>();

  /** A word that stands though somebody wrote over it, or a record that is gone though nobody removed it. */
  lostWord(pc: PlayedPc): { fault: string; story: string } | undefined {
    const byRecord = grouped(this.#words, ({ record }) => record);
    for (const [record, words] of byRecord) {
      const [table, born] = record.split('/') as [Table, string];
      const [at = '', beside] = born.split('#');
      const now = this.#wordNow(pc, table, Number(at), beside);
      const kept = words.filter(({ isLost }) => !isLost);
      if (now === undefined) {
        if (this.#mayBeGone(pc, record, words)) continue;
        return { fault: `lost: ${table} gone, though nobody removed it`, story: `  ${record} is nowhere` };
      }
      if (table === 'chat_notes') {
        const fault = lostNote(now, words);
        if (fault) return { fault: `lost: notes ${fault}`, story: `  ${record} is ${now}` };
        continue;
      }
      // What was removed and brought back is as it was where nobody had heard of the removal.
      const wasRemoved = byRecord.get(recordOf(record))?.some(({ word }) => word === removed);
      if (now.startsWith('same') || (beside && wasRemoved)) continue;
      // Who changed something else of it later had not heard of the removal, and brings it back.
      const isBack = ({ word, time }: Word) =>
        word === removed &&
        (this.#misdated.has(record) ||
          this.#words.some((each) => recordOf(each.record) === record && each.time > time));
      const next = kept.find((each) => each.over === now && !isBack(each));
      if (!next) {
        const later = this.#later(record, words, now);
        if (!later) continue;
        const fault = `lost: ${table} has an older word than the last`;
        return { fault, story: `  ${record} is ${now}, though ${later.pc.name} wrote ${later.word} later` };
      }
      const fault = `lost: ${table} ${next.word === removed ? 'removed, but back' : 'edit undone by what it replaced'}`;
      return { fault, story: `  ${record} is ${now}, though ${next.pc.name} wrote ${next.word} over it` };
    }
    return this.#lostMember(pc);
  }

  /** What was written after the word that stands, with clocks that were right. */
  #later(record: string, words: readonly Word[], now: string): Word | undefined {
    const stands = words.find(({ word }) => word === now);
    if (!stands || this.#misdated.has(recordOf(record)) || words.some(({ word }) => word.startsWith('same')))
      return undefined;
    return words.find(({ isLost, word, time }) => !isLost && word !== removed && time > stands.time);
  }

  #mayBeGone(pc: PlayedPc, record: string, words: Word[]): boolean {
    if (words.some(({ isLost, word }) => isLost || word === removed)) return true;
    const [table, born] = record.split('/') as [Table, string];
    if (record.includes('#')) return true;
    const chat = table === 'chat_notes' ? `conversations/${born}` : this.#chatOf.get(record);
    if (chat) return this.#wordNow(pc, 'conversations', Number(chat.split('/')[1])) === undefined;
    // A part of a removed task goes with it.
    return (
      table === 'tasks' && this.#words.some(({ record: other, word }) => other.startsWith('tasks/') && word === removed)
    );
  }

  #lostMember(pc: PlayedPc): { fault: string; story: string } | undefined {
    const places = grouped(this.#memberships, ({ chat, who }) => `${chat} ${who}`);
    for (const [place, changes] of places) {
      const [chat = '', who = ''] = place.split(' ');
      if (changes.some(({ isLost }) => isLost) || this.#wordNow(pc, 'conversations', Number(chat)) === undefined)
        continue;
      const sql = `SELECT left_at FROM members JOIN conversations c ON c.id = conversation_id
        WHERE c.created_at = ? AND member_id = ?`;
      const member = pc.db.get(sql, [Number(chat), who]);
      const isIn = member?.left_at === null;
      if (changes.every((change) => change.isIn) && !isIn)
        return { fault: 'lost: a member that was added', story: `  ${who} was added to ${chat}` };
      const wasLetInOnce = changes.filter((change) => change.isIn).length === 1;
      if (!changes.at(-1)?.isIn && wasLetInOnce && isIn)
        return { fault: 'lost: a member taken out is in again', story: `  ${who} was taken out of ${chat}` };
    }
    return undefined;
  }

  #wordNow({ db }: PlayedPc, table: Table, born: number, beside?: string): string | undefined {
    if (beside) {
      const row = db.get(`SELECT ${cellOf(beside)} AS word FROM ${table} WHERE created_at = ?`, [born]);
      return row && String(row.word ?? '');
    }
    const sql =
      table === 'chat_notes'
        ? 'SELECT text AS word FROM chat_notes JOIN conversations c ON c.id = conversation_id WHERE c.created_at = ?'
        : `SELECT ${wordColumns[table]} AS word FROM ${table} WHERE created_at = ?`;
    const row = db.get(sql, [born]);
    return row && String(row.word);
  }

  #changeMember(pc: PlayedPc, at: number, who: string, isIn: boolean): string | undefined {
    const chat = this.#pick(pc, 'conversations', at);
    if (!chat) return undefined;
    const [id, { db }] = [String(chat.id), pc];
    const member = db.get('SELECT * FROM members WHERE conversation_id = ? AND member_id = ?', [id, who]);
    if ((member?.left_at === null) === isIn || (!member && !isIn)) return undefined;
    // Each is dated after the last one, whatever the clock says.
    const time = Math.max(pc.now(), Number(member?.joined_at ?? 0) + 1, Number(member?.left_at ?? 0) + 1);
    if (isIn)
      db.run(
        `INSERT INTO members (conversation_id, member_id, kind, joined_at) VALUES (?, ?, 'human', ?)
         ON CONFLICT DO UPDATE SET joined_at = excluded.joined_at, left_at = NULL`,
        [id, who, time],
      );
    else db.run('UPDATE members SET left_at = ? WHERE conversation_id = ? AND member_id = ?', [time, id, who]);
    const change = { chat: String(chat.created_at), who, isIn, pc };
    this.#memberships.push(change);
    this.#at.set(change, this.count);
    return `${who}, ${this.#edit(pc, 'conversations', chat)}`;
  }

  #edit(pc: PlayedPc, table: Exclude<Table, 'chat_notes'>, row: Row | undefined): string | undefined {
    if (!row) return undefined;
    const column = wordColumns[table];
    const word = this.#write(pc, `${table}/${row.created_at}`, String(row[column]));
    pc.db.run(`UPDATE ${table} SET ${column} = ? WHERE id = ?`, [word, String(row.id)]);
    return `${row.id}: ${word} over ${row[column]}`;
  }

  #editBeside(pc: PlayedPc, a: number, b: number, c: number): string | undefined {
    const tables = Object.keys(besides) as Exclude<Table, 'chat_notes'>[];
    const table = tables[b % tables.length] as Exclude<Table, 'chat_notes'>;
    const [row, names] = [this.#pick(pc, table, a), besides[table] ?? []];
    const name = names[c % names.length];
    if (!row || !name) return undefined;
    const id = String(row.id);
    const old = pc.db.get(`SELECT ${cellOf(name)} AS word FROM ${table} WHERE id = ?`, [id])?.word ?? '';
    const word = this.#write(pc, `${table}/${row.created_at}#${name}`, String(old));
    const [column = '', field] = name.split('.');
    const cell = field ? `json_set(${column}, '$.${field}', ?)` : '?';
    pc.db.run(`UPDATE ${table} SET ${column} = ${cell} WHERE id = ?`, [word, id]);
    return `${id} ${name}: ${word} over ${old}`;
  }

  #remove(pc: PlayedPc, table: Exclude<Table, 'chat_notes'>, row: Row): void {
    const [record, over] = [`${table}/${row.created_at}`, String(row[wordColumns[table]])];
    const word = { record, word: removed, over, pc, time: this.time };
    this.#words.push(word);
    this.#at.set(word, this.count);
  }

  #write(pc: PlayedPc, record: string, over: string): string {
    const entry = { record, word: `w${this.#words.length}`, over, pc, time: this.time };
    if (this.isClockWrong) this.#misdated.add(recordOf(record));
    this.#words.push(entry);
    this.#at.set(entry, this.count);
    return entry.word;
  }

  #born(): number {
    return ++this.#made;
  }

  #somebody(pc: PlayedPc, at: number): string {
    return at % 2 ? 'human' : String(this.#pick(pc, 'agents', at)?.id ?? 'human');
  }

  #pick({ db }: PlayedPc, table: Table, at: number): Row | undefined {
    const rows = db.all(`SELECT * FROM ${table} ORDER BY created_at`);
    return rows[at % rows.length];
  }
}

function recordOf(record: string): string {
  return record.split('#')[0] as string;
}

function cellOf(name: string): string {
  const [column, field] = name.split('.');
  return field ? `json_extract(${column}, '$.${field}')` : String(column);
}

function orNull(id: unknown): SqlValue {
  return typeof id === 'string' ? id : null;
}

function grouped<Item>(items: readonly Item[], by: (item: Item) => string): Map<string, Item[]> {
  const groups = new Map<string, Item[]>();
  for (const item of items) groups.set(by(item), [...(groups.get(by(item)) ?? []), item]);
  return groups;
}

function nextSeq(db: Database, chat: string): number {
  return new ConversationStore(db).nextSeq(chat, 0, { quiet: true });
}

/** The chat's tasks live on without it, and no tombstone tells of its lines. */
function removeChat(db: Database, id: string): void {
  const lines = db.all('SELECT id FROM messages WHERE conversation_id = ?', [id]).map((line) => String(line.id));
  new SyncUnits(db).letGo('messages', lines);
  db.run('UPDATE tasks SET conversation_id = NULL, rev = rev + 1 WHERE conversation_id = ?', [id]);
  db.run('DELETE FROM conversations WHERE id = ?', [id]);
}

/** Two that were written apart both stand. */
function lostNote(now: string, words: readonly Word[]): string | undefined {
  const standing = now.split('\n');
  for (const { word, isLost } of words) {
    if (isLost) continue;
    const replacing = words.filter(({ over }) => over.split('\n').includes(word));
    if (replacing.length === 0 && !standing.includes(word)) return `without ${word}, which nobody took out`;
    if (replacing.some((each) => !each.isLost) && standing.includes(word)) return `with ${word}, which was taken out`;
  }
  return undefined;
}
