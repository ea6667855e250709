import { orNull, toJson } from '../../common/columns.ts';
import { asNumber, asText } from '../../common/json.ts';
import type { VersionVector } from '../../common/records/sync-unit.ts';
import type { Services } from '../services.ts';
import { ConversationStore, othersLine } from '../storage/chats/conversation-store.ts';
import { unreadBy } from '../storage/chats/line-conditions.ts';
import { KvStore } from '../storage/kv-store.ts';

/**
 * How far somebody has read a chat, for PCs on which its lines stand in another order: the latest line that they have read,
 * by the time at which it was written, and the earlier ones that they have not.
 */
export interface ReadMark {
  /** It may be yet to come. */
  id: string;
  /** Older versions of the app don't say it. */
  at?: number;
  /** Nor this. Null where they are too many to name: the mark then tells of its line alone. */
  left?: readonly string[] | null;
}

interface Told extends ReadMark {
  /** How far that person's lines were looked through here. */
  seq?: number;
}

/** By "<chat>/<member>": the furthest line that any PC said is read. */
const furthestReads = 'sync.read';

const mostLeft = 200;

/** What people have read, as their PCs tell each other. */
export class ReadMarks {
  readonly #kv: KvStore;
  readonly #chats: ConversationStore;

  constructor(private readonly services: Pick<Services, 'db' | 'clock'>) {
    this.#kv = new KvStore(services.db);
    this.#chats = new ConversationStore(services.db);
  }

  /** By person: of all, or of one. */
  of(chatId: string, memberId?: string): Map<string, ReadMark> {
    const told = this.#toldIn(chatId);
    return new Map(
      this.#readersOf(chatId, memberId).flatMap((reader): [string, ReadMark][] => {
        const mark = this.#markOf(chatId, reader, told.get(reader.id));
        return mark ? [[reader.id, mark]] : [];
      }),
    );
  }

  /** For the next look: it then begins where this one ends. */
  keep(chatId: string): void {
    const told = this.#toldIn(chatId);
    for (const reader of this.#readersOf(chatId)) {
      const before = told.get(reader.id);
      const mark = this.#markOf(chatId, reader, before);
      if (mark) this.#tell(chatId, reader.id, { ...mark, seq: reader.seq }, before);
    }
  }

  /** The marks whose line is not here. */
  waiting(chatId: string): Map<string, ReadMark> {
    return new Map([...this.#toldIn(chatId)].filter(([, { id }]) => this.#timeOf(id) === undefined));
  }

  /**
   * Of the lines before the mark's, only those count that had come to the PC which tells of it: `held` says what that PC had,
   * and is left out when it had them all. Says whether anything was unread here.
   */
  take(chatId: string, memberId: string, mark: ReadMark, held?: VersionVector): boolean {
    const { id, left = [] } = mark;
    // An older version says it again and again, whatever has come before that line since.
    if (mark.left === undefined && this.of(chatId, memberId).get(memberId)?.id === id) return false;
    const at = this.#timeOf(id) ?? mark.at;
    const hadCome = held
      ? `EXISTS (SELECT 1 FROM sync_units WHERE kind = 'messages' AND key = m.id
      AND c <= coalesce(:held ->> ('$."' || src || '"'), 0))`
      : ':held IS NULL';
    const sql = `SELECT m.id FROM members reader JOIN messages m ON ${othersLine}
      WHERE reader.conversation_id = :chatId AND reader.member_id = :memberId AND ${unreadBy('reader')}
        AND (m.id = :id OR (:left IS NOT NULL AND (m.created_at, m.id) < (:at, :id)
          AND m.id NOT IN (SELECT value FROM json_each(:left)) AND ${hadCome}))`;
    const given = { chatId, memberId, id, at: at ?? 0, left: left && toJson(left), held: held ? toJson(held) : null };
    const read = this.services.db.all(sql, given).map((line) => String(line.id));
    if (read.length > 0) this.#chats.readAlso(chatId, memberId, read);
    const before = this.#told(chatId, memberId);
    const came = { id, at, left };
    if (before?.id === id || furthest(before, came) === came)
      this.#tell(chatId, memberId, { ...came, seq: before?.seq }, before);
    return read.length > 0;
  }

  #markOf(chatId: string, { id: memberId, seq, isBehind }: Reader, told: Told | undefined): ReadMark | undefined {
    const newest = this.#newest(chatId, memberId, told?.seq ?? 0, seq);
    const mark = furthest(told, newest);
    if (!mark) return undefined;
    const here = isBehind ? this.#left(chatId, memberId, mark) : [];
    const toCome = mark === told ? this.#yetToCome(told.left ?? []) : [];
    const left = [...here, ...toCome].sort();
    return { id: mark.id, at: mark.at, left: left.length > mostLeft ? null : left };
  }

  #newest(chatId: string, memberId: string, from: number, upTo: number): ReadMark | undefined {
    if (from >= upTo) return undefined;
    return this.services.db.get<{ id: string; at: number }>(
      `SELECT m.id, m.created_at AS at FROM members reader JOIN messages m ON ${othersLine}
       WHERE reader.conversation_id = ? AND reader.member_id = ? AND m.seq > ? AND m.seq <= ?
       ORDER BY m.created_at DESC, m.id DESC LIMIT 1`,
      [chatId, memberId, from, upTo],
    );
  }

  #left(chatId: string, memberId: string, { id, at = 0 }: ReadMark): string[] {
    const sql = `SELECT m.id FROM members reader JOIN messages m ON m.conversation_id = reader.conversation_id
      WHERE reader.conversation_id = :chatId AND reader.member_id = :memberId AND m.seq > reader.read_seq
        AND m.created_at <= :at AND (m.created_at, m.id) < (:at, :id) AND ${unreadBy('reader')} AND ${othersLine}
      LIMIT ${mostLeft + 1}`;
    return this.services.db.all(sql, { chatId, memberId, id, at }).map((line) => String(line.id));
  }

  #yetToCome(ids: readonly string[]): string[] {
    if (ids.length === 0) return [];
    const sql = `SELECT value AS id FROM json_each(?) WHERE NOT EXISTS (SELECT 1 FROM messages WHERE id = value)
      AND NOT EXISTS (SELECT 1 FROM sync_units WHERE kind = 'messages' AND key = value)`;
    return this.services.db.all(sql, [toJson(ids)]).map(({ id }) => String(id));
  }

  #readersOf(chatId: string, memberId?: string): Reader[] {
    const sql = `SELECT member_id AS id, read_seq AS seq, read_seq < last_seq AS isBehind
      FROM members JOIN conversations c ON c.id = conversation_id
      WHERE conversation_id = :chatId AND kind = 'human' AND member_id = coalesce(:memberId, member_id) ORDER BY member_id`;
    const rows = this.services.db.all<Row>(sql, { chatId, memberId: orNull(memberId) });
    return rows.map((row) => ({ ...row, isBehind: row.isBehind === 1 }));
  }

  #timeOf(lineId: string): number | undefined {
    return this.services.db.get<{ at: number }>('SELECT created_at AS at FROM messages WHERE id = ?', [lineId])?.at;
  }

  #toldIn(chatId: string): Map<string, Told> {
    const prefix = `${chatId}/`;
    return new Map(
      this.#kv.list(furthestReads, prefix).flatMap(({ key, value }): [string, Told][] => {
        const told = this.#readTold(value);
        return told ? [[key.slice(prefix.length), told]] : [];
      }),
    );
  }

  #told(chatId: string, memberId: string): Told | undefined {
    return this.#readTold(this.#kv.get(furthestReads, `${chatId}/${memberId}`));
  }

  /** Of an older version, the id alone was kept. */
  #readTold(value: unknown): Told | undefined {
    const [seq, ...mark]: unknown[] = Array.isArray(value) ? [value[3], ...value.slice(0, 3)] : [undefined, value];
    const read = readMark(mark);
    if (!read) return undefined;
    const { id, at = this.#timeOf(id), left = [] } = read;
    return { id, at, left, seq: asNumber(seq) };
  }

  #tell(chatId: string, memberId: string, told: Told, before: Told | undefined): void {
    const value = [...markToWire(told), told.seq ?? null];
    if (before && toJson(value) === toJson([...markToWire(before), before.seq ?? null])) return;
    this.#kv.set(furthestReads, `${chatId}/${memberId}`, value, this.services.clock.now());
  }
}

interface Row extends Record<string, string | number> {
  id: string;
  seq: number;
  isBehind: 0 | 1;
}

interface Reader {
  id: string;
  seq: number;
  isBehind: boolean;
}

/** Older versions read the first two. */
export function markToWire({
  id,
  at,
  left,
}: ReadMark): [id: string, at: number | null, left: readonly string[] | null] {
  return [id, at ?? null, left ?? null];
}

export function readMark(given: unknown): ReadMark | undefined {
  const [id, at, left]: unknown[] = Array.isArray(given) ? given : [];
  if (!asText(id)) return undefined;
  const isMany = left === null || (Array.isArray(left) && left.length > mostLeft);
  return { id: asText(id), at: asNumber(at), left: isMany ? null : Array.isArray(left) ? left.map(asText) : undefined };
}

/** Ids sort by time, but for those of the app's own lines and of lines that were sent again. */
function furthest<Mark extends ReadMark>(a: Mark | undefined, b: Mark | undefined): Mark | undefined {
  if (!a || !b) return a ?? b;
  const later = (a.at !== undefined && b.at !== undefined && b.at - a.at) || (b.id > a.id ? 1 : -1);
  return later > 0 ? b : a;
}
