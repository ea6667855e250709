import { showsInPreview } from '../../../../common/chats/call-lines.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Message, MessageMeta, MessageState } from '../../../../common/records/message.ts';

/** A stored message, or one that still waits in the outbox and is "sending". */
export interface Line extends Omit<Message, 'state' | 'meta'> {
  state: MessageState | 'sending';
  /** "waiting": a send failed for want of a connection. "transcribing": its dictation is not yet text. */
  meta: MessageMeta & { pending?: 'waiting' | 'transcribing' };
}

export function isSending({ state }: Line): boolean {
  return state === 'sending';
}

export function isSettled(line: Line): boolean {
  return !isSending(line);
}

export function isOwnLine({ authorKind, authorId }: Line): boolean {
  return authorKind === 'human' && authorId === humanId;
}

/** Settled lines by their number, then the pending ones as they were sent. */
export function lineOrder(a: Line, b: Line): number {
  if (isSending(a) && isSending(b)) return a.createdAt - b.createdAt;
  return Number(isSending(a)) - Number(isSending(b)) || a.seq - b.seq;
}

export function newestSeq(lines: readonly Line[]): number {
  return lines.findLast(isSettled)?.seq ?? 0;
}

/** The held lines miss the chat's newest one, or end in one that was deleted. */
export function areLinesStale(held: readonly Line[], last: Line): boolean {
  const settled = held.filter(isSettled);
  if (settled.some((line) => line.seq > last.seq && showsInPreview(line))) return true;
  return settled.length > 0 && settled.every(({ createdAt }) => createdAt < last.createdAt);
}
