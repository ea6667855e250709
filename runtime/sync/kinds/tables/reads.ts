import { asText } from '../../../../common/json.ts';
import { ConversationStore } from '../../../org/chats/stores/conversation-store.ts';
import type { Services } from '../../../services.ts';
import type { Database } from '../../../storage/database.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import type { RecordKind } from '../sync-kind.ts';
import { announceRecord } from './announce-record.ts';
import { requireChat } from './require-chat.ts';

/** By "<chat>/<member>": the furthest line that any PC said is read. It may be yet to come. */
const furthestReads = 'sync.read';

type ReadMark = [memberId: string, lineId: string];

/**
 * How far the person has read each chat. Linked PCs number lines differently, so a mark names its line. Ids sort by the
 * time at which they were made, on all PCs alike, or two of them would answer each other for ever.
 */
export function readsKind(services: Services): RecordKind {
  const { db, clock } = services;
  const [chats, kv] = [new ConversationStore(db), new KvStore(db)];
  /** What is read here shows in the last lines only, and after a long time apart another PC's last ones stand elsewhere. */
  const marksOf = (chatId: string) =>
    chats.syncMembers(chatId).flatMap(({ member_id, read_id }): ReadMark[] => {
      const told = kv.get<string>(furthestReads, `${chatId}/${member_id}`) ?? '';
      const [lineId] = [told, asText(read_id)].sort().reverse();
      return lineId ? [[String(member_id), lineId]] : [];
    });
  const keep = (chatId: string, [memberId, lineId]: ReadMark) => {
    const key = `${chatId}/${memberId}`;
    if (lineId > (kv.get<string>(furthestReads, key) ?? '')) kv.set(furthestReads, key, lineId, clock.now());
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
      const reads = marksOf(chatId);
      return reads.length > 0 ? { reads } : undefined;
    },
    settle: (chatId) => {
      for (const mark of marksOf(chatId)) keep(chatId, mark);
    },
    write: (chatId, { reads }) => {
      requireChat(db, chatId);
      const came = readMarks(reads);
      for (const mark of came) {
        chats.takeRead(chatId, ...mark);
        keep(chatId, mark);
      }
      const here = new Map(marksOf(chatId));
      return came.some(([memberId, lineId]) => (here.get(memberId) ?? '') > lineId) ? 'merged' : undefined;
    },
    drop: () => {},
    emit: (chatId) => announceRecord(services, 'conversations', chatId),
  };
}

function readMarks(given: unknown): ReadMark[] {
  const marks: unknown[] = Array.isArray(given) ? given : [];
  return marks.flatMap((mark): ReadMark[] => {
    const [memberId, lineId] = Array.isArray(mark) ? mark.map(asText) : [];
    return memberId && lineId ? [[memberId, lineId]] : [];
  });
}

/** By member: the line up to which they have read, as long as it is not here. */
export function waitingReadsOf(db: Database, chatId: string): Map<string, string> {
  const furthest = new KvStore(db).list<string>(furthestReads, `${chatId}/`);
  const isHere = (lineId: string) => db.get('SELECT 1 FROM messages WHERE id = ?', [lineId]) !== undefined;
  return new Map(
    furthest.flatMap(({ key, value }) => (value && !isHere(value) ? [[key.slice(chatId.length + 1), value]] : [])),
  );
}
