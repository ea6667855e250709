// A line that was sent while its dictation is still being turned into text. It is sent later, under the same id.

import { presentTexts } from '../../../../common/text/present-texts.ts';
import { emptyDraft } from '../../data/drafts/draft.ts';
import type { Line } from '../../data/lines/line.ts';
import { findLine, putLine, removeLine } from '../../data/lines/lines-store.ts';
import type { OutboxEntry } from './outbox-entry.ts';
import { localLine } from './outbox-entry.ts';

const heardWords = new Map<string, () => string>();

type Begun = Pick<OutboxEntry, 'id' | 'conversationId' | 'body' | 'attachments'>;

export function showTranscribing(begun: Begun, heard?: () => string): void {
  if (heard) heardWords.set(begun.id, heard);
  const entry: OutboxEntry = { ...emptyDraft, ...begun, at: Date.now(), mentions: [], as: 'normal' };
  putLine(localLine(entry, 'transcribing'), { create: true });
}

export function isTranscribing(chatId: string, id: string): boolean {
  return findLine(chatId, id)?.meta.pending === 'transcribing';
}

/** Called when the dictation has ended, whether or not a send followed. */
export function dropTranscribing(chatId: string, id: string): void {
  heardWords.delete(id);
  if (isTranscribing(chatId, id)) removeLine(chatId, id);
}

/** The text of a local line, with the words heard so far. */
export function pendingText({ id, body, meta }: Line): string {
  return presentTexts([body, meta.pending === 'transcribing' && heardWords.get(id)?.()]).join(' ');
}
