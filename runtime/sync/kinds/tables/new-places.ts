import { humanId } from '../../../../common/ids.ts';
import { asText } from '../../../../common/json.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';
import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import { unmark } from '../../../storage/sync-units/mark-changes.ts';
import type { Arrival } from '../sync-kind.ts';
import { EarlierLines } from './earlier-lines.ts';
import { waitingReadsOf } from './reads.ts';
import { chatMissing } from './require-chat.ts';

interface Room {
  seq: number;
  lastMessageAt: number | undefined;
  updatedAt: number;
  /** How far each member has read. */
  reads: Map<string, number>;
  moved: Set<string>;
  /** By member: the line up to which they have read, which has not come yet. */
  waiting: Map<string, string>;
  isHistory: boolean;
  earlier: EarlierLines;
}

/** Gives new lines their places, and moves the marks of those who have read them. Each chat is read and written once. */
export class NewPlaces {
  readonly #rooms = new Map<string, Room>();

  readonly #user: number | undefined;

  constructor(private readonly services: Pick<Services, 'db' | 'numbers' | 'chats'>) {
    this.#user = services.numbers.self()?.user;
  }

  add(line: Message, { first, from }: Arrival): number {
    const { id, conversationId, authorId, authorKind, createdAt, silent } = line;
    const room = this.#rooms.get(conversationId) ?? this.#open(conversationId);
    const earlier = room.earlier.placeOf(line) ?? this.#placeOfDeleted(line);
    if (earlier !== undefined) return earlier;
    const before = room.seq++;
    if (!silent) room.lastMessageAt = room.updatedAt = Math.max(createdAt, room.lastMessageAt ?? 0);

    const isReadElsewhere = first && from.user === this.#user;
    for (const [memberId, lineId] of room.waiting) {
      if (lineId !== id) continue;
      room.waiting.delete(memberId);
      if (room.reads.has(memberId)) move(room, memberId);
    }
    for (const [memberId, read] of room.reads) {
      // The person's own mark comes from their other PC, before the lines.
      const follows = first
        ? read === before && !(isReadElsewhere && memberId === humanId && !room.waiting.has(memberId))
        : memberId === authorId && (authorKind === 'human' || (authorKind !== 'system' && read === before));
      if (follows) move(room, memberId);
    }
    room.isHistory &&= isReadElsewhere;
    return room.seq;
  }

  /** Where the line stood here of which this says that it was deleted. */
  #placeOfDeleted({ conversationId, meta: { status } }: Message): number | undefined {
    const deletedId = asText(status?.details?.tombstone);
    if (!deletedId) return undefined;
    const { db, chats } = this.services;
    const seq = chats.deletedPlaces.seqOf(deletedId);
    const sql = 'SELECT 1 FROM messages WHERE conversation_id = ? AND seq = ?';
    return seq === undefined || db.get(sql, [conversationId, seq]) ? undefined : seq;
  }

  save(): void {
    const { db } = this.services;
    const chats = new ConversationStore(db);
    for (const [chatId, { seq, lastMessageAt, updatedAt, reads, moved, isHistory }] of this.#rooms) {
      chats.addedLines(chatId, { lastSeq: seq, lastMessageAt, updatedAt });
      for (const memberId of moved) chats.advanceRead(chatId, memberId, reads.get(memberId) ?? 0);
      // What the person has read is news of the PC where they read it.
      if (isHistory) unmark(db, 'reads', chatId);
    }
  }

  #open(chatId: string): Room {
    const { db } = this.services;
    const chats = new ConversationStore(db);
    const chat = chats.get(chatId);
    if (!chat) throw chatMissing(chatId);
    const { lastSeq: seq, lastMessageAt, updatedAt } = chat;
    const [reads, waiting] = [chats.readMarks(chatId), waitingReadsOf(db, chatId)];
    const room = {
      seq,
      lastMessageAt,
      updatedAt,
      reads,
      moved: new Set<string>(),
      waiting,
      isHistory: true,
      earlier: new EarlierLines(db, chatId),
    };
    this.#rooms.set(chatId, room);
    return room;
  }
}

function move({ reads, moved, seq }: Room, memberId: string): void {
  reads.set(memberId, seq);
  moved.add(memberId);
}
