import { batch } from '@preact/signals';
import { rpc } from '../../foundation/link/rpc.ts';
import { ChatLines, pageSize } from './chat-lines.ts';
import { isSettled, type Line, newestSeq, showsInPreview } from './line.ts';

const maxQueuedReads = 2;

const chatLines = new Map<string, ChatLines>();
const loadQueue = new Set<string>();
let queuedReads = 0;

/** Read in a view, these follow their chat. */
export function linesOf(chatId: string): readonly Line[] {
  return held(chatId).lines.value;
}

export function linesLoaded(chatId: string): boolean {
  return held(chatId).current.value;
}

export function historyComplete(chatId: string): boolean {
  return held(chatId).complete.value;
}

export function lastShownLine(chatId: string): Line | undefined {
  return linesOf(chatId).findLast(showsInPreview);
}

export function findLine(chatId: string, lineId: string): Line | undefined {
  return linesOf(chatId).findLast(({ id }) => id === lineId);
}

/** Without `create`, a line does not start a chat's list. A chat that may have missed lines is read afresh. */
export function putLine(line: Line, { create = false, mayLoad = true } = {}): void {
  const chat = held(line.conversationId);
  const lines = chat.lines.peek();
  if (!create && lines.length === 0 && !chat.isReading) return;
  batch(() => {
    if (isSettled(line) && !lines.some(isSettled)) chat.current.value = true;
    else if (isSettled(line) && mayLoad && !chat.current.peek()) queueLinesLoad(line.conversationId);
    chat.put(line);
  });
}

export function removeLine(chatId: string, lineId: string): void {
  chatLines.get(chatId)?.remove(lineId);
}

export function dropChatLines(chatId: string): void {
  chatLines.delete(chatId);
  loadQueue.delete(chatId);
}

/** The link was down, so every chat may have missed lines. */
export function startLoadGeneration(): void {
  batch(() => {
    for (const chat of chatLines.values()) chat.current.value = false;
  });
}

export function loadLinesOnce(chatId: string): Promise<void> {
  return held(chatId).loadLatest();
}

export function loadOlderLines(chatId: string): Promise<number> {
  return held(chatId).loadOlder();
}

/** A fresh read in the background. After a failure, the chat's next line or its view asks again. */
export function queueLinesLoad(chatId: string): void {
  if (!held(chatId).isReading) loadQueue.add(chatId);
  startQueuedReads();
}

export async function markChatRead(chatId: string, atLeastSeq = 0): Promise<void> {
  const seq = Math.max(newestSeq(held(chatId).lines.peek()), atLeastSeq);
  if (seq > 0) await rpc.call('chats.markRead', { id: chatId, seq });
}

function startQueuedReads(): void {
  for (const chatId of loadQueue) {
    if (queuedReads >= maxQueuedReads) return;
    loadQueue.delete(chatId);
    queuedReads++;
    const next = () => {
      queuedReads--;
      startQueuedReads();
    };
    loadLinesOnce(chatId).then(next, next);
  }
}

function held(conversationId: string): ChatLines {
  const chat =
    chatLines.get(conversationId) ??
    new ChatLines((beforeSeq) => rpc.call('messages.list', { conversationId, beforeSeq, limit: pageSize }));
  chatLines.set(conversationId, chat);
  return chat;
}
