import { callRecordOf } from '../../../../common/chats/call-lines.ts';
import { changedLineOf } from '../../../../common/chats/line-rules.ts';
import { toJson } from '../../../../common/columns.ts';
import { systemId } from '../../../../common/ids.ts';
import { type Message, messageFromRow } from '../../../../common/records/message.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { messageFileIds, reclaimFiles } from '../../../org/chats/files/line-files.ts';
import { deleteLine } from '../../../org/chats/lines/remove-line.ts';
import { MessageStore } from '../../../org/chats/stores/message-store.ts';
import type { Services } from '../../../services.ts';
import { ConversationStore } from '../../../storage/chats/conversation-store.ts';
import { canonicalHash } from '../../../storage/sync-units/canonical-hash.ts';
import { joinRecords } from '../calls/join-records.ts';
import type { Arrival, NewRecord } from '../sync-kind.ts';
import { announceChat } from './announce-record.ts';
import { deliverNewLine } from './deliver-lines.ts';
import { mayNameFile } from './may-name-file.ts';
import { NewPlaces } from './new-places.ts';
import { requireChat } from './require-chat.ts';
import type { InsertWhole } from './table-columns.ts';
import type { Incoming, TableRules } from './table-kind.ts';

const maxUntold = 100;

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
  function change(line: Message, before: Message, { state, store, arrival }: Incoming): void {
    const { id, conversationId: chatId, authorId, silent } = line;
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
    if (before.state !== 'final' || before.body === line.body) return;
    tellTurns(before, authorId);
    db.afterCommit(() => services.delivery.namedAnew(line, before, !arrival.personId));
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
        change(line, before, incoming);
        return undefined;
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
