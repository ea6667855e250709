import { toJson } from '../../../../common/columns.ts';
import { asText, type JsonObject } from '../../../../common/json.ts';
import { readVector } from '../../../../common/records/read-sync-unit.ts';
import type { Services } from '../../../services.ts';
import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import { markToWire, type ReadMark, ReadMarks, readMark } from '../../read-marks.ts';
import { SyncSeen } from '../../records/sync-seen.ts';
import type { RecordKind } from '../sync-kind.ts';
import { announceRecord } from './announce-record.ts';
import { requireChat } from './require-chat.ts';

const mostAnswered = 1000;

/** How far people have read each chat. All PCs come to say the same of it. */
export function readsKind(services: Services): RecordKind {
  const { db, numbers } = services;
  const [chats, marks, seen] = [new ConversationStore(db), new ReadMarks(services), new SyncSeen(db)];
  /** By PC and chat: what came, and what was said to it. Two PCs that never get each other's lines would say it for ever. */
  const answered = new Map<string, string>();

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
      const reads = [...marks.of(chatId)].map(([memberId, mark]) => [memberId, ...markToWire(mark)]);
      return reads.length > 0 ? { reads } : undefined;
    },
    // What had come to this PC says which lines it cannot mean.
    dated: (_, state) => ({ ...state, held: seen.of(numbers.self()?.device ?? 0) }),
    compared: (state) => ({ reads: [...readMarks(state)].map(([memberId, mark]) => [memberId, ...facts(mark)]) }),
    settle: (chatId) => marks.keep(chatId),
    write: (chatId, state, { from }) => {
      requireChat(db, chatId);
      const before = marks.of(chatId);
      const came = readMarks(state);
      const held = state.held === undefined ? seen.of(from.device) : readVector(state.held);
      for (const [memberId, mark] of came)
        if (toJson(facts(mark)) !== toJson(facts(before.get(memberId)))) marks.take(chatId, memberId, mark, held);
      const here = marks.of(chatId);
      // Of somebody else who has read on here meanwhile, the other PC may not have heard.
      if ([...here.keys()].some((memberId) => !came.has(memberId))) return 'merged';
      const others = [...came].filter(([memberId, mark]) => saysOther(mark, here.get(memberId)));
      if (others.some(([memberId, { id }]) => here.get(memberId)?.id !== id)) return 'merged';
      const exchange = toJson([...others, '', ...here]);
      const key = `${from.id}/${chatId}`;
      if (others.length === 0 || answered.get(key) === exchange) return undefined;
      answered.set(key, exchange);
      if (answered.size > mostAnswered) answered.delete(answered.keys().next().value ?? '');
      return 'merged';
    },
    drop: () => {},
    emit: (chatId) => announceRecord(services, 'conversations', chatId),
  };
}

/** An older version names no lines that are left, and one before it sorts by ids alone: they would say the same again. */
function saysOther(came: ReadMark, ours: ReadMark | undefined): boolean {
  if (!ours) return false;
  if (ours.id !== came.id) return came.at !== undefined || ours.id > came.id;
  return came.left !== undefined && toJson(came.left) !== toJson(ours.left);
}

/** Without lines that are left, as older versions say it. */
function facts({ id, left }: Partial<ReadMark> = {}): unknown[] {
  return left === null || (left && left.length > 0) ? [id, left] : [id];
}

function readMarks({ reads }: JsonObject): Map<string, ReadMark> {
  const marks: unknown[] = Array.isArray(reads) ? reads : [];
  return new Map(
    marks.flatMap((given): [string, ReadMark][] => {
      const [memberId, ...rest]: unknown[] = Array.isArray(given) ? given : [];
      const mark = readMark(rest);
      return asText(memberId) && mark ? [[asText(memberId), mark]] : [];
    }),
  );
}
