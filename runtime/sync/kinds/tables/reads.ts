import { asText } from '../../../../common/json.ts';
import { ConversationStore } from '../../../org/chats/stores/conversation-store.ts';
import type { Services } from '../../../services.ts';
import type { Database } from '../../../storage/database.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import type { RecordKind } from '../sync-kind.ts';
import { announceRecord } from './announce-record.ts';
import { requireChat } from './require-chat.ts';

/** Read marks of lines that have not come yet: under "<chat>/<member>" the line's id. */
const waitingReads = 'sync.read';

type ReadMark = [memberId: string, lineId: string];

/** How far the person has read each chat. Linked PCs number lines differently, so a mark names its line. */
export function readsKind(services: Services): RecordKind {
  const { db, clock } = services;
  const [chats, kv] = [new ConversationStore(db), new KvStore(db)];
  const marksOf = (chatId: string) =>
    chats
      .syncMembers(chatId)
      .flatMap(({ member_id, read_id }): ReadMark[] => (read_id ? [[String(member_id), String(read_id)]] : []));

  /** By an order that all PCs share, or two of them would answer each other for ever. */
  const isLater = (lineId: string | undefined, than: string) =>
    lineId !== undefined &&
    db.get(
      'SELECT 1 FROM messages a, messages b WHERE a.id = ? AND b.id = ? AND (a.created_at, a.id) > (b.created_at, b.id)',
      [lineId, than],
    ) !== undefined;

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
    write: (chatId, { reads }) => {
      requireChat(db, chatId);
      const came = readMarks(reads);
      for (const [memberId, lineId] of came) {
        if (chats.takeRead(chatId, memberId, lineId) !== 'missing') continue;
        kv.set(waitingReads, `${chatId}/${memberId}`, lineId, clock.now());
      }
      const here = new Map(marksOf(chatId));
      return came.some(([memberId, lineId]) => isLater(here.get(memberId), lineId)) ? 'merged' : undefined;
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
  const entries = new KvStore(db).list<string>(waitingReads, `${chatId}/`);
  return new Map(entries.map(({ key, value }) => [key.slice(chatId.length + 1), value ?? '']));
}

export function forgetWaitingRead(db: Database, chatId: string, memberId: string): void {
  new KvStore(db).delete(waitingReads, `${chatId}/${memberId}`);
}
