import { systemId } from '../../../../common/ids.ts';
import { type Message, messageFromRow } from '../../../../common/records/message.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { messageFileIds, reclaimFiles } from '../../../org/chats/files/line-files.ts';
import { deleteLine } from '../../../org/chats/lines/remove-line.ts';
import { ConversationStore } from '../../../org/chats/stores/conversation-store.ts';
import { MessageStore } from '../../../org/chats/stores/message-store.ts';
import type { Services } from '../../../services.ts';
import { announceChat } from './announce-record.ts';
import { takeWaitingReads } from './reads.ts';
import { chatMissing, requireChat } from './require-chat.ts';
import type { Incoming, TableRules } from './table-kind.ts';

/** Each PC numbers a chat's lines as they come to it. */
export function messageRules(services: Services): TableRules {
  const { db, clock } = services;
  const [chats, lines] = [new ConversationStore(db), new MessageStore(db)];

  function add(line: Message, { state, arrival, store }: Incoming): void {
    const { id, conversationId: chatId, authorId, authorKind, silent, createdAt } = line;
    const chat = chats.get(chatId);
    if (!chat) throw chatMissing(chatId);
    const at = Math.max(createdAt, chat.lastMessageAt ?? 0);
    const seq = chats.nextSeq(chatId, at, { quiet: silent });
    store(state, { seq });
    db.beforeCommit(() => lines.index(line));
    takeWaitingReads(db, chatId, id);
    if (arrival.first) chats.readOn(chatId, seq);
    else if (authorKind === 'human') chats.advanceRead(chatId, authorId, seq);
    else if (authorKind !== 'system') chats.advanceReadIfCaughtUp(chatId, authorId, seq);
  }

  /** A line that was written out of sight stands where it was finished, after what was said meanwhile. */
  function change(line: Message, before: Message, { state, store }: Incoming): void {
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
    if (before.state === 'final' && before.body !== line.body) tellTurns(before, authorId);
  }

  /** An agent at work here may have read the line as it was. */
  function tellTurns(line: Message, by: string): void {
    const tell = () => services.turns.lineChanged(line, by);
    db.afterCommit(() => guarded(services.log, 'changed line not heard', tell, { messageId: line.id }));
  }

  return {
    write: (incoming) => {
      const line = messageFromRow({ ...incoming.state, id: incoming.id });
      const before = incoming.existed ? lines.get(incoming.id) : undefined;
      if (before) requireChat(db, line.conversationId);
      if (before) change(line, before, incoming);
      else add(line, incoming);
    },
    // Files are looked after line by line, and an open page shows each line.
    history: ({ conversation_id: chatId, kind, body, attachments }) => {
      if (typeof chatId !== 'string' || kind !== 'text' || attachments !== '[]' || mayNameFile(body)) return false;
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

function mayNameFile(body: unknown): boolean {
  return typeof body !== 'string' || /[0-9a-f]{64}/.test(body);
}
