import type { Row } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Database, SqlValue } from '../../storage/database.ts';
import { type Arrival, NotHereYet, type RecordKind, type Written } from '../kinds/sync-kind.ts';

interface Shape {
  key?: string;
  /** Columns that stay on the PC. */
  local?: string[];
  /** Columns that travel, but whose change alone is none. */
  soft?: string[];
  /** Columns that name another record. A row without an owner cannot be. */
  refs?: Record<string, string>;
  owner?: string;
}

const shapes: Record<string, Shape> = {
  spaces: {},
  conversations: { local: ['last_message_at', 'last_seq'], soft: ['updated_at'] },
  agents: {
    local: ['status_note', 'instructions', 'status'],
    soft: ['updated_at'],
    refs: { manager_id: 'agents', space_id: 'spaces' },
  },
  tasks: {
    local: ['client_id'],
    soft: ['updated_at', 'rev'],
    refs: { conversation_id: 'conversations', parent_id: 'tasks' },
  },
  messages: { local: ['seq', 'client_id'], owner: 'conversation_id' },
  chat_notes: { key: 'conversation_id', owner: 'conversation_id' },
};

/** The tables that refer to each other, synced by the shortest code that holds the rules of the real kinds. */
export function plainKinds(db: Database): RecordKind[] {
  return Object.entries(shapes).map(([name, shape]) => new PlainKind(db, name, shape));
}

class PlainKind implements RecordKind {
  readonly staysRemoved?: true;
  readonly #key: string;

  constructor(
    private readonly db: Database,
    readonly name: string,
    private readonly shape: Shape,
  ) {
    this.#key = shape.key ?? 'id';
    if (name === 'conversations') this.staysRemoved = true;
  }

  keys(): string[] {
    return this.db.all(`SELECT ${this.#key} AS key FROM ${this.name} ORDER BY rowid`).map(({ key }) => String(key));
  }

  read(key: string): JsonObject | undefined {
    const row = this.db.get(`SELECT * FROM ${this.name} WHERE ${this.#key} = ?`, [key]);
    if (!row) return undefined;
    const waiting = this.db.all('SELECT col, ref FROM sync_waiting WHERE kind = ? AND key = ?', [this.name, key]);
    for (const { col, ref } of waiting) row[String(col)] ??= ref;
    const state = without(row, this.shape.local);
    return this.name === 'conversations' ? { ...state, members: this.#members(key) } : state;
  }

  compared(state: JsonObject): JsonObject {
    return without(state, this.shape.soft);
  }

  has(key: string): boolean {
    return this.db.get(`SELECT 1 FROM ${this.name} WHERE ${this.#key} = ?`, [key]) !== undefined;
  }

  write(key: string, state: JsonObject, _arrival: Arrival, existed: boolean): Written {
    const { members, ...row } = state as Row;
    const chat = this.shape.owner && String(row[this.shape.owner]);
    if (chat !== undefined && !hasChat(this.db, chat))
      throw new NotHereYet('its chat is not here', 'conversations', chat);
    this.#holdReferences(key, row);
    if (this.name === 'messages') row.seq = existed ? this.#seqOf(key) : nextSeq(this.db, String(chat));
    upsert(this.db, this.name, row as Cells, [this.#key]);
    this.#arrived(key);
    return Array.isArray(members) && this.#mergeMembers(key, members) ? 'merged' : undefined;
  }

  drop(key: string): void {
    if (this.name === 'spaces' || this.name === 'agents') return;
    this.#letGo(key);
    if (this.name === 'conversations') removeChat(this.db, key);
    else this.db.run(`DELETE FROM ${this.name} WHERE ${this.#key} = ?`, [key]);
  }

  emit(): void {}

  #seqOf(key: string): number {
    return Number(this.db.get('SELECT seq FROM messages WHERE id = ?', [key])?.seq);
  }

  #members(chat: string): Row[] {
    const columns = 'member_id, kind, role, joined_at, left_at';
    return this.db.all(`SELECT ${columns} FROM members WHERE conversation_id = ? ORDER BY member_id`, [chat]);
  }

  /** Of each member, the later joining or leaving. Whether more is here now than came. */
  #mergeMembers(chat: string, members: Row[]): boolean {
    const latest = ({ joined_at, left_at }: Row) => Math.max(Number(joined_at), Number(left_at ?? 0));
    const here = new Map(this.#members(chat).map((member) => [member.member_id, member]));
    for (const member of members) {
      const stored = here.get(member.member_id);
      if (stored && latest(stored) > latest(member)) continue;
      upsert(this.db, 'members', { conversation_id: chat, ...member } as Cells, ['conversation_id', 'member_id']);
    }
    return JSON.stringify(this.#members(chat)) !== JSON.stringify(members);
  }

  /** A record that is not here yet is named once it comes. */
  #holdReferences(key: string, row: Row): void {
    for (const [col, other] of Object.entries(this.shape.refs ?? {})) {
      this.db.run('DELETE FROM sync_waiting WHERE kind = ? AND key = ? AND col = ?', [this.name, key, col]);
      const ref = row[col];
      if (typeof ref !== 'string' || this.db.get(`SELECT 1 FROM ${other} WHERE id = ?`, [ref])) continue;
      this.db.run('INSERT INTO sync_waiting (kind, key, col, ref) VALUES (?, ?, ?, ?)', [this.name, key, col, ref]);
      row[col] = null;
    }
  }

  #arrived(key: string): void {
    for (const { kind, key: from, col } of this.db.all('SELECT kind, key, col FROM sync_waiting WHERE ref = ?', [
      key,
    ])) {
      if (shapes[String(kind)]?.refs?.[String(col)] !== this.name) continue;
      this.db.run(`UPDATE ${kind} SET ${col} = ? WHERE id = ? AND ${col} IS NULL`, [key, String(from)]);
      const place = [String(kind), String(from), String(col)];
      this.db.run('DELETE FROM sync_waiting WHERE kind = ? AND key = ? AND col = ?', place);
    }
  }

  /** Whoever names the record that goes, goes on naming it: it may come back, and others must not go with it. */
  #letGo(key: string): void {
    for (const [kind, { refs = {} }] of Object.entries(shapes)) {
      for (const [col, other] of Object.entries(refs)) {
        if (other !== this.name) continue;
        const sql = `INSERT OR REPLACE INTO sync_waiting SELECT '${kind}', id, '${col}', ${col} FROM ${kind} WHERE ${col} = ?`;
        this.db.run(sql, [key]);
        this.db.run(`UPDATE ${kind} SET ${col} = NULL WHERE ${col} = ?`, [key]);
      }
    }
  }
}

type Cells = Record<string, SqlValue>;

function without(row: Row, columns: readonly string[] = []): JsonObject {
  return Object.fromEntries(Object.entries(row).filter(([name]) => !columns.includes(name)));
}

function hasChat(db: Database, id: string): boolean {
  return db.get('SELECT 1 FROM conversations WHERE id = ?', [id]) !== undefined;
}

export function nextSeq(db: Database, chat: string): number {
  const sql = 'UPDATE conversations SET last_seq = last_seq + 1 WHERE id = ? RETURNING last_seq';
  return Number(db.get(sql, [chat])?.last_seq);
}

/** The chat's tasks live on without it. */
export function removeChat(db: Database, id: string): void {
  db.run('UPDATE tasks SET conversation_id = NULL, rev = rev + 1 WHERE conversation_id = ?', [id]);
  db.run('DELETE FROM conversations WHERE id = ?', [id]);
}

function upsert(db: Database, table: string, row: Cells, keys: string[]): void {
  const names = Object.keys(row);
  const sets = names.filter((name) => !keys.includes(name)).map((name) => `"${name}" = excluded."${name}"`);
  db.run(
    `INSERT INTO ${table} (${names.map((name) => `"${name}"`)}) VALUES (${names.map((name) => `:${name}`)})
     ON CONFLICT (${keys}) DO UPDATE SET ${sets}`,
    row,
  );
}
