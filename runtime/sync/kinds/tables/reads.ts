import { asNumber, asText } from '../../../../common/json.ts';
import type { Services } from '../../../services.ts';
import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import type { Database } from '../../../storage/database.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import type { RecordKind } from '../sync-kind.ts';
import { announceRecord } from './announce-record.ts';
import { requireChat } from './require-chat.ts';

/** By "<chat>/<member>": the furthest line that any PC said is read, and its time. It may be yet to come. */
const furthestReads = 'sync.read';

interface Line {
  id: string;
  /** When it was written. Older versions of the app don't say. */
  at?: number;
}

type ReadMark = [memberId: string, line: Line];

/**
 * How far the person has read each chat. Linked PCs number lines differently, so a mark names its line, with the time at
 * which that was written: all PCs sort by it alike, or two of them would answer each other for ever.
 */
export function readsKind(services: Services): RecordKind {
  const { db, clock } = services;
  const [chats, kv] = [new ConversationStore(db), new KvStore(db)];
  const timeOf = (id: string) => db.get<{ at: number }>('SELECT created_at AS at FROM messages WHERE id = ?', [id])?.at;
  const told = (key: string) => {
    const line = readLine(kv.get(furthestReads, key));
    return line && { ...line, at: line.at ?? timeOf(line.id) };
  };
  /** What is read here shows in the last lines only, and after a long time apart another PC's last ones stand elsewhere. */
  const marksOf = (chatId: string) =>
    chats.syncMembers(chatId).flatMap(({ member_id, read_id }): ReadMark[] => {
      const id = asText(read_id);
      const line = furthest(told(`${chatId}/${member_id}`), id ? { id, at: timeOf(id) } : undefined);
      return line ? [[String(member_id), line]] : [];
    });
  const keep = (chatId: string, [memberId, line]: ReadMark) => {
    const [key, at] = [`${chatId}/${memberId}`, line.at ?? timeOf(line.id)];
    const before = told(key);
    if (before?.id !== line.id && furthest(before, { ...line, at }) !== before)
      kv.set(furthestReads, key, [line.id, at], clock.now());
  };

  return {
    name: 'reads',
    // Who writes a line has read those before it, and each PC has others there.
    followsItself: true,
    keys: () =>
      db
        .all<{ id: string }>(
          `SELECT id FROM conversations c
           WHERE NOT EXISTS (SELECT 1 FROM sync_units WHERE kind = 'reads' AND key = c.id) ORDER BY rowid`,
        )
        .map(({ id }) => id),
    has: (chatId) => chats.has(chatId),
    read: (chatId) => {
      const reads = marksOf(chatId).map(([memberId, { id, at }]) => [memberId, id, at ?? null]);
      return reads.length > 0 ? { reads } : undefined;
    },
    compared: ({ reads }) => ({ reads: readMarks(reads).map(([memberId, { id }]) => [memberId, id]) }),
    settle: (chatId) => {
      for (const mark of marksOf(chatId)) keep(chatId, mark);
    },
    write: (chatId, { reads }) => {
      requireChat(db, chatId);
      const came = readMarks(reads);
      for (const mark of came) {
        chats.takeRead(chatId, mark[0], mark[1].id);
        keep(chatId, mark);
      }
      const here = new Map(marksOf(chatId));
      const isBehind = ([memberId, line]: ReadMark) => {
        const ours = here.get(memberId);
        // An older version sorts by ids alone: it would say the same again.
        return ours !== undefined && ours.id !== line.id && (line.at !== undefined || ours.id > line.id);
      };
      // Of somebody else who has read on here meanwhile, the other PC may not have heard.
      const isAllTold = [...here.keys()].every((memberId) => came.some(([id]) => id === memberId));
      return !isAllTold || came.some(isBehind) ? 'merged' : undefined;
    },
    drop: () => {},
    emit: (chatId) => announceRecord(services, 'conversations', chatId),
  };
}

/** Ids sort by time, but for those of the app's own lines and of lines that were sent again. */
function furthest(a: Line | undefined, b: Line | undefined): Line | undefined {
  if (!a || !b) return a ?? b;
  const later = (a.at !== undefined && b.at !== undefined && b.at - a.at) || (b.id > a.id ? 1 : -1);
  return later > 0 ? b : a;
}

function readMarks(given: unknown): ReadMark[] {
  const marks: unknown[] = Array.isArray(given) ? given : [];
  return marks.flatMap((mark): ReadMark[] => {
    const [memberId, ...rest] = Array.isArray(mark) ? mark : [];
    const line = readLine(rest);
    return asText(memberId) && line ? [[asText(memberId), line]] : [];
  });
}

/** Of an older version, its id alone was kept. */
function readLine(given: unknown): Line | undefined {
  const [id, at] = Array.isArray(given) ? given : [given];
  return asText(id) ? { id: asText(id), at: asNumber(at) } : undefined;
}

/** By member: the line up to which they have read, as long as it is not here. */
export function waitingReadsOf(db: Database, chatId: string): Map<string, string> {
  const told = new KvStore(db).list(furthestReads, `${chatId}/`);
  const isHere = (lineId: string) => db.get('SELECT 1 FROM messages WHERE id = ?', [lineId]) !== undefined;
  return new Map(
    told.flatMap(({ key, value }): [string, string][] => {
      const line = readLine(value);
      return line && !isHere(line.id) ? [[key.slice(chatId.length + 1), line.id]] : [];
    }),
  );
}
