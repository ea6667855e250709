import { callRecordOf } from '../../../../common/chats/call-lines.ts';
import { changedLineOf } from '../../../../common/chats/line-rules.ts';
import { toJson } from '../../../../common/columns.ts';
import { humanId, isPersonId, systemId } from '../../../../common/ids.ts';
import { asText, type JsonObject } from '../../../../common/json.ts';
import { type Message, messageFromRow } from '../../../../common/records/message.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { messageFileIds, reclaimFiles } from '../../../org/chats/files/line-files.ts';
import { postEditNote } from '../../../org/chats/lines/post-status-line.ts';
import { deleteLine } from '../../../org/chats/lines/remove-line.ts';
import { MessageStore } from '../../../org/chats/stores/message-store.ts';
import type { Services } from '../../../services.ts';
import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import { mark, unmark } from '../../../storage/sync-units/mark-changes.ts';
import { type ReadMark, ReadMarks } from '../../read-marks.ts';
import { joinRecords } from '../calls/join-records.ts';
import type { Arrival, NewRecord } from '../sync-kind.ts';
import { announceChat } from './announce-record.ts';
import { deliverNewLine } from './deliver-lines.ts';
import { EarlierLines } from './earlier-lines.ts';
import { mayNameFile } from './may-name-file.ts';
import { chatMissing, requireChat } from './require-chat.ts';
import type { InsertWhole } from './table-columns.ts';
import type { Incoming, TableRules } from './table-kind.ts';

const maxUntold = 100;

/**
 * A person's planned line that two PCs sent while apart, after its text was changed on one of them. In an agent's, each PC
 * links files to where they lie there.
 */
function isSentApart(line: Message, before: Message): boolean {
  const isPlanned = before.meta.scheduleId !== undefined && before.state === 'final' && before.authorKind === 'human';
  return isPlanned && line.body !== before.body && line.editedAt === before.editedAt;
}

/** Each PC numbers a chat's lines as they come to it. */
export function messageRules(services: Services): TableRules {
  const { db, clock } = services;
  const [chats, lines] = [new ConversationStore(db), new MessageStore(db)];
  /** Lines whose change came before the note that tells of it, and who changed them. */
  const untold = new Map<string, { line: Message; by: string }>();

  function add(line: Message, { arrival, store, state }: Incoming): void {
    const places = new NewPlaces(services);
    store(state, { seq: places.add(line, arrival) });
    db.beforeCommit(() => lines.index(line));
    places.save();
    tellWithNote(line);
  }

  function addMany(records: readonly NewRecord[], insert: InsertWhole): boolean {
    const places = new NewPlaces(services);
    for (const { key, state, arrival } of records) {
      const line = messageFromRow({ ...state, id: key });
      const rowid = insert(key, state, { seq: places.add(line, arrival) });
      if (rowid === undefined) return false;
      db.beforeCommit(() => lines.addToIndex(rowid, line));
      tellWithNote(line);
    }
    places.save();
    return true;
  }

  /** A line that was written out of sight stands where it was finished, after what was said meanwhile. */
  function change(line: Message, before: Message, { state, store, arrival }: Incoming): 'merged' | undefined {
    const { id, conversationId: chatId, authorId, silent } = line;
    if (isSentApart(line, before)) return tellSentApart(line, before, state, store);
    const isFinished = line.state !== before.state && line.state !== 'streaming';
    const wasUnseen = before.state === 'streaming' && before.silent;
    if (isFinished && (wasUnseen || lines.postedAfter(chatId, id, before.seq))) {
      const seq = chats.nextSeq(chatId, clock.now(), { quiet: silent });
      lines.moveToSeq(id, seq);
      chats.advanceReadIfCaughtUp(chatId, authorId, seq);
    }
    store(state);
    db.beforeCommit(() => lines.index(line));
    if (isFinished && before.state === 'streaming' && line.state === 'final' && line.body.trim())
      db.afterCommit(() => deliverFinished(id, arrival));
    if (before.state !== 'final' || before.body === line.body) return undefined;
    tellTurns(before, authorId);
    db.afterCommit(() => services.delivery.namedAnew(line, before, !arrival.personId));
    return undefined;
  }

  /** Whoever has read the words that were sent here hears that others stand now, as after an edit. */
  function tellSentApart(line: Message, before: Message, state: JsonObject, store: Incoming['store']): 'merged' {
    const edited = { ...line, seq: before.seq, editedAt: clock.now() };
    store({ ...state, edited_at: edited.editedAt });
    db.beforeCommit(() => lines.index(edited));
    db.afterCommit(() => {
      services.delivery.namedAnew(edited, before);
      const tell = () => postEditNote(services, edited, 'edited', line.authorId, `apart:${line.id}`);
      guarded(services.log, 'changed line not told of', tell, { messageId: line.id });
    });
    return 'merged';
  }

  function deliverFinished(id: string, arrival: Arrival): void {
    const line = lines.get(id);
    const deliver = () => line && deliverNewLine(services, line, arrival);
    guarded(services.log, 'finished line not delivered', deliver, { messageId: id });
  }

  /** An agent at work here may have read the line as it was. */
  function tellTurns(line: Message, by: string): void {
    untold.set(line.id, { line, by });
    if (untold.size > maxUntold) untold.delete(untold.keys().next().value ?? '');
    const tell = () => services.turns.lineChanged(line, by);
    db.afterCommit(() => guarded(services.log, 'changed line not heard', tell, { messageId: line.id }));
  }

  /** What a turn reads of a change is its note. */
  function tellWithNote(note: Message): void {
    const id = changedLineOf(note) ?? '';
    const change = untold.get(id);
    if (!change) return;
    tellTurns(change.line, change.by);
    untold.delete(id);
  }

  return {
    write: (incoming) => {
      const line = messageFromRow({ ...incoming.state, id: incoming.id });
      const before = incoming.existed ? lines.get(incoming.id) : undefined;
      if (!before) {
        add(line, incoming);
        return undefined;
      }
      requireChat(db, line.conversationId);
      const [came, here] = [callRecordOf(line), callRecordOf(before)];
      const call = came && here && joinRecords(here, came, services.pcs);
      if (!call || canonicalHash(call) === canonicalHash(came)) {
        return change(line, before, incoming);
      }
      const joined = { ...line, meta: { ...line.meta, call } };
      change(joined, before, { ...incoming, state: { ...incoming.state, meta: toJson(joined.meta) } });
      return 'merged';
    },
    isPlain: true,
    writeNew: addMany,
    // Files are looked after line by line, and an open page shows each line.
    history: ({ conversation_id: chatId, kind, body, attachments }) => {
      if (
        typeof chatId !== 'string' ||
        kind !== 'text' ||
        attachments !== '[]' ||
        typeof body !== 'string' ||
        mayNameFile(body)
      )
        return false;
      if (services.bus.isFollowed(`chat:${chatId}`)) return false;
      announceChat(services, chatId);
      return true;
    },
    drop: (id) => {
      const line = lines.get(id);
      if (!line) return;
      deleteLine(services, line, systemId);
      tellTurns(line, systemId);
      reclaimFiles(services, () => messageFileIds(line));
    },
  };
}

/** Gives new lines their places, and moves the marks of those who have read them. Each chat is read and written once. */
class NewPlaces {
  readonly #rooms = new Map<string, Room>();

  readonly #user: number | undefined;

  constructor(private readonly services: Pick<Services, 'db' | 'clock' | 'numbers' | 'chats'>) {
    this.#user = services.numbers.self()?.user;
  }

  add(line: Message, { first, from }: Arrival): number {
    const { id, conversationId, authorId, authorKind, createdAt, silent } = line;
    const room = this.#rooms.get(conversationId) ?? this.#open(conversationId);
    const earlier = room.earlier.placeOf(line) ?? this.#placeOfDeleted(line, room.seq);
    if (earlier !== undefined) return earlier;
    const before = room.seq++;
    room.isLate ||= !first && createdAt <= (room.lastMessageAt ?? 0);
    if (!silent) room.lastMessageAt = room.updatedAt = Math.max(createdAt, room.lastMessageAt ?? 0);

    const isReadElsewhere = first && from.user === this.#user;
    for (const [memberId, read] of room.reads) {
      const told = room.waiting.get(memberId);
      const isLeft = told?.left === null || told?.left?.includes(id);
      // The marks of people come from the other PC, before the lines.
      const follows = first
        ? read === before && !isLeft && !(isReadElsewhere && isPerson(memberId) && !told)
        : memberId === authorId && authorKind !== 'system' && read === before;
      if (follows) move(room, memberId);
      else if (memberId === authorId && isPerson(authorId)) room.passing.add(authorId);
      if (told?.id !== id) continue;
      room.waiting.delete(memberId);
      // Which of the lines before it they have read is told once more by the PC that sent it alone.
      room.reached.set(memberId, first ? told : { ...told, left: null });
    }
    room.isHistory &&= isReadElsewhere;
    return room.seq;
  }

  /** Where the line stood here of which this says that it was deleted. A chat that was deleted, too, and is back counts anew. */
  #placeOfDeleted({ conversationId, meta: { status } }: Message, lastSeq: number): number | undefined {
    const deletedId = asText(status?.details?.tombstone);
    if (!deletedId) return undefined;
    const { db, chats } = this.services;
    const seq = chats.deletedPlaces.seqOf(deletedId);
    const sql = 'SELECT 1 FROM messages WHERE conversation_id = ? AND seq = ?';
    return seq === undefined || seq > lastSeq || db.get(sql, [conversationId, seq]) ? undefined : seq;
  }

  save(): void {
    const { db } = this.services;
    const [chats, marks] = [new ConversationStore(db), new ReadMarks(this.services)];
    for (const [chatId, room] of this.#rooms) {
      const { seq, lastMessageAt, updatedAt, reads, moved, passing, reached, isHistory, isLate } = room;
      chats.addedLines(chatId, { lastSeq: seq, lastMessageAt, updatedAt });
      for (const memberId of moved) chats.advanceRead(chatId, memberId, reads.get(memberId) ?? 0);
      for (const memberId of passing) chats.passRead(chatId, memberId);
      for (const [memberId, told] of reached) marks.take(chatId, memberId, told);
      // It may stand before lines that somebody has read on another PC.
      if (isLate) mark(db, 'reads', chatId);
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
    const [reads, waiting] = [chats.readMarks(chatId), new ReadMarks(this.services).waiting(chatId)];
    const room = {
      seq,
      lastMessageAt,
      updatedAt,
      reads,
      moved: new Set<string>(),
      waiting,
      passing: new Set<string>(),
      reached: new Map<string, ReadMark>(),
      isLate: false,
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

interface Room {
  seq: number;
  lastMessageAt: number | undefined;
  updatedAt: number;
  /** How far each member has read. */
  reads: Map<string, number>;
  moved: Set<string>;
  /** Marks whose line has not come yet, and those whose line has come now. */
  waiting: Map<string, ReadMark>;
  reached: Map<string, ReadMark>;
  /** Those who wrote lines, of which their own mark takes no notice. */
  passing: Set<string>;
  /** Something came that was written before the last line here. */
  isLate: boolean;
  isHistory: boolean;
  earlier: EarlierLines;
}

function isPerson(id: string): boolean {
  return id === humanId || isPersonId(id);
}
