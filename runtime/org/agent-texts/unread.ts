import { isWords, type Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';

type Reader = Pick<Services, 'chats' | 'kv'>;

type Line = Pick<Message, 'id' | 'seq'>;

/** How far an agent has read a chat beyond its mark, which stays before the first line that it has left. */
interface ReadBeyond {
  /** A place, not a line: one that moves goes to the end of the chat, and takes nobody's reading along. */
  through: number;
  /** The ids of the lines that wait for turns for other people. */
  left: string[];
}

const namespace = 'read-beyond';

const keyOf = (agentId: string, chatId: string) => `${agentId}\0${chatId}`;

/** It may have read lines behind one that it has left: whether a line is read says `unreadTest`. */
export function readSeqOf({ chats }: Pick<Services, 'chats'>, agentId: string, chatId: string): number {
  return chats.conversationStore.member(chatId, agentId)?.readSeq ?? 0;
}

/** Whether the agent has still to read a line of the chat that stands after `readSeq`. */
export function unreadTest(
  services: Reader,
  agentId: string,
  chatId: string,
  readSeq = readSeqOf(services, agentId, chatId),
): (line: Line) => boolean {
  const beyond = services.kv.get<ReadBeyond>(namespace, keyOf(agentId, chatId));
  if (!beyond) return ({ seq }) => seq > readSeq;
  const mark = readSeqOf(services, agentId, chatId);
  const wasRead = ({ id, seq }: Line) => seq > mark && seq <= beyond.through && !beyond.left.includes(id);
  return (line) => line.seq > readSeq && !wasRead(line);
}

/** The ids of the lines that the agent has left, and read on behind them. */
export function leftBehind({ kv }: Pick<Services, 'kv'>, agentId: string, chatId: string): string[] {
  return kv.get<ReadBeyond>(namespace, keyOf(agentId, chatId))?.left ?? [];
}

/** The agent has read the chat up to that line, but for those that it has `left`. */
export function markReadBut(
  services: Reader & Pick<Services, 'clock'>,
  agentId: string,
  chatId: string,
  last: Line,
  left: readonly Line[],
): void {
  const { chats, kv, clock } = services;
  const key = keyOf(agentId, chatId);
  const before = kv.get<ReadBeyond>(namespace, key);
  const through = Math.max(before?.through ?? 0, last.seq);
  const later = (before?.left ?? []).flatMap((id) => chats.message(id) ?? []).filter(({ seq }) => seq > last.seq);
  const unread = [...left, ...later];
  chats.markRead(chatId, agentId, Math.min(through, ...unread.map(({ seq }) => seq - 1)));
  if (unread.length === 0) kv.delete(namespace, key);
  else kv.set(namespace, key, { through, left: unread.map(({ id }) => id) }, clock.now());
}

/** The line waits for the agent after all, though its mark had passed it. It stays in its place: the agent may know its number. */
export function markUnread(
  services: Reader & Pick<Services, 'clock'>,
  agentId: string,
  chatId: string,
  { id, seq }: Line,
): void {
  const { chats, kv, clock } = services;
  const key = keyOf(agentId, chatId);
  const { through = 0, left = [] } = kv.get<ReadBeyond>(namespace, key) ?? {};
  const mark = readSeqOf(services, agentId, chatId);
  kv.set(namespace, key, { through: Math.max(through, mark), left: [...left, id] }, clock.now());
  chats.conversationStore.takeReadBack(chatId, agentId, seq - 1);
}

/** Something that somebody else has said, and has finished saying. */
export function isNewsFor(agentId: string, line: Message): boolean {
  return line.authorId !== agentId && isWords(line) && line.state !== 'streaming';
}
