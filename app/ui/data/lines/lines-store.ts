import { batch } from '@preact/signals';
import { showsInPreview } from '../../../../common/chats/call-lines.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { ChatLines, pageSize } from './chat-lines.ts';
import { isSettled, type Line, newestSeq } from './line.ts';

const maxQueuedReads = 2;
/** So many chats keep a page of lines; the others keep their newest few, for the chat list. */
export const maxKeptChats = 40;
const previewLines = 3;

const chatLines = new Map<string, ChatLines>();
const loadQueue = new Set<string>();
let queuedReads = 0;
/** The one used last stands last. */
const keptChats = new Set<string>();
/** By the number of views that show them. */
const shownChats = new Map<string, number>();
const listeners = new Set<(chatId: string) => void>();

/** Read in a view, these follow their chat. */
export function linesOf(chatId: string): readonly Line[] {
  return held(chatId).lines.value;
}

/** What a list shows: the newest lines, or those around the place to which the person was led. */
export function shownLines(chatId: string): readonly Line[] {
  const chat = held(chatId);
  return (chat.far.value ?? chat).lines.value;
}

/** Nothing but the newest lines is here, and the rest is on its way. */
export function awaitsFirstPage(chatId: string): boolean {
  return !held(chatId).hasPage && (rpc.isOpen || rpc.standIn !== undefined);
}

/** The shown lines end before the chat does. */
export function isFarBack(chatId: string): boolean {
  return held(chatId).far.value !== undefined;
}

export function linesLoaded(chatId: string): boolean {
  return held(chatId).current.value;
}

export function historyComplete(chatId: string): boolean {
  return held(chatId).complete.value;
}

/** The shown lines reach back to the chat's start. */
export function startShown(chatId: string): boolean {
  const chat = held(chatId);
  return (chat.far.value ?? chat).complete.value;
}

export function lastShownLine(chatId: string): Line | undefined {
  return linesOf(chatId).findLast(showsInPreview);
}

/** The chat's newest page, when it is among the chats that keep one. */
export function keptLines(chatId: string): readonly Line[] {
  return keptChats.has(chatId) ? held(chatId).lines.peek() : [];
}

/** Tells when a chat's `keptLines` have changed, and at once of those that the runtime has given already. */
export function onLinesChanged(listener: (chatId: string) => void): () => void {
  listeners.add(listener);
  for (const chatId of keptChats) if (held(chatId).current.peek()) listener(chatId);
  return () => void listeners.delete(listener);
}

/** While a view holds a chat, none of its lines are let go. The chat of the route is always held. */
export function holdLines(chatId: string): () => void {
  shownChats.set(chatId, (shownChats.get(chatId) ?? 0) + 1);
  return () => {
    const views = (shownChats.get(chatId) ?? 1) - 1;
    if (views > 0) {
      shownChats.set(chatId, views);
      return;
    }
    shownChats.delete(chatId);
    showNewestLines(chatId);
    chatLines.get(chatId)?.trim(pageSize);
  };
}

/** One that is loaded, wherever in the chat it stands. `showMessage` leads the person to any other. */
export function findLine(chatId: string, lineId: string): Line | undefined {
  const isMeant = ({ id }: Line) => id === lineId;
  return linesOf(chatId).findLast(isMeant) ?? shownLines(chatId).find(isMeant);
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
    chat.far.peek()?.update(line);
    if (lines.length >= 2 * pageSize && !shownChats.has(line.conversationId)) chat.trim(pageSize);
    if (lines.length >= previewLines || keptChats.has(line.conversationId)) keep(line.conversationId);
  });
}

/** From the offline snapshot; a chat that has live lines takes none. */
export function seedLines(chatId: string, lines: readonly Line[]): boolean {
  const taken = held(chatId).seed(lines);
  if (taken && lines.length > 1) keptChats.add(chatId);
  return taken;
}

/** For a chat whose lines are behind and will not be read again soon: the next one would stand after a gap. */
export function forgetSettledLines(chatId: string): void {
  if (!shownChats.has(chatId)) held(chatId).trim(0);
}

/** Of a chat that has no line to preview any more. */
export function forgetDeletedLines(chatId: string): void {
  const chat = chatLines.get(chatId);
  for (const line of chat?.lines.peek() ?? []) if (isSettled(line) && showsInPreview(line)) removeLine(chatId, line.id);
}

export function removeLine(chatId: string, lineId: string): void {
  chatLines.get(chatId)?.remove(lineId);
  chatLines.get(chatId)?.far.peek()?.remove(lineId);
  if (keptChats.has(chatId)) tell(chatId);
}

export function dropChatLines(chatId: string): void {
  chatLines.delete(chatId);
  loadQueue.delete(chatId);
  if (keptChats.delete(chatId)) tell(chatId);
}

/** The page no longer hears this chat. */
export function mayMissLines(chatId: string): void {
  const chat = chatLines.get(chatId);
  if (chat) chat.current.value = false;
}

/** The link was down, so every chat may have missed lines. */
export function startLoadGeneration(): void {
  batch(() => {
    for (const chat of chatLines.values()) chat.current.value = false;
  });
}

export async function loadLinesOnce(chatId: string): Promise<void> {
  await held(chatId).loadLatest();
  keep(chatId);
}

/** Gives the number of lines added to the shown ones. */
export function loadOlderLines(chatId: string): Promise<number> {
  const chat = held(chatId);
  return chat.far.peek()?.readOlder() ?? chat.loadOlder();
}

/** Shows the lines around one that the chat has not loaded, if that is still wanted once they are here. */
export async function showLinesAround(
  chatId: string,
  place: { before: string } | { beforeSeq: number },
  isWanted = () => true,
): Promise<void> {
  const { FarLines } = await import('./far-lines.ts');
  const far = new FarLines((place) => rpc.call('messages.list', { conversationId: chatId, ...place, limit: pageSize }));
  await far.readAround(place);
  if (!isWanted()) return;
  const chat = held(chatId);
  chat.far.value = chat.joinOlder(far) ? undefined : far;
}

/** After a jump far back: the next page towards the newest lines, until it has reached them. */
export async function loadNewerLines(chatId: string): Promise<void> {
  const chat = held(chatId);
  const far = chat.far.peek();
  const added = await far?.readNewer();
  if (far && far === chat.far.peek() && (chat.joinOlder(far) || added === 0)) showNewestLines(chatId);
}

export function showNewestLines(chatId: string): void {
  const chat = chatLines.get(chatId);
  if (chat) chat.far.value = undefined;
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

function keep(chatId: string): void {
  keptChats.delete(chatId);
  keptChats.add(chatId);
  tell(chatId);
  for (const oldest of keptChats) {
    if (keptChats.size <= maxKeptChats) return;
    if (shownChats.has(oldest)) continue;
    keptChats.delete(oldest);
    const settled = held(oldest).lines.peek().filter(isSettled);
    held(oldest).trim(settled.length - Math.max(0, settled.findLastIndex(showsInPreview)));
    tell(oldest);
  }
}

function tell(chatId: string): void {
  for (const listener of listeners) listener(chatId);
}

function held(conversationId: string): ChatLines {
  const chat =
    chatLines.get(conversationId) ??
    new ChatLines((beforeSeq) => rpc.call('messages.list', { conversationId, beforeSeq, limit: pageSize }));
  chatLines.set(conversationId, chat);
  return chat;
}
