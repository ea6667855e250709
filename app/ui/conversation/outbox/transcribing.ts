// A line that was sent while its dictation is still being turned into text. What is sent then takes its place.

import { effect, untracked } from '@preact/signals';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { emptyDraft } from '../../data/drafts/draft.ts';
import { findLine, putLine, removeLine } from '../../data/lines/lines-store.ts';
import type { OutboxEntry } from './outbox-entry.ts';
import { localLine } from './outbox-entry.ts';

type Begun = Pick<OutboxEntry, 'id' | 'conversationId' | 'body' | 'attachments'>;

/** By line: ends the showing of what is heard. */
const following = new Map<string, () => void>();

/** `heard` gives the words so far, which the line shows as they come. */
export function showTranscribing(begun: Begun, heard = () => ''): void {
  const entry: OutboxEntry = { ...emptyDraft, ...begun, at: Date.now(), mentions: [], as: 'normal' };
  const show = (words: string) =>
    putLine(localLine({ ...entry, body: presentTexts([begun.body, words]).join(' ') }, 'transcribing'), {
      create: true,
    });
  show('');
  const stop = effect(() => {
    const words = heard();
    if (words) untracked(() => isTranscribing(begun.conversationId, begun.id) && show(words));
  });
  following.set(begun.id, stop);
}

function isTranscribing(chatId: string, id: string): boolean {
  return findLine(chatId, id)?.meta.pending === 'transcribing';
}

/** Called when the dictation has ended, whether or not a send followed. */
export function dropTranscribing(chatId: string, id: string): void {
  following.get(id)?.();
  following.delete(id);
  if (isTranscribing(chatId, id)) removeLine(chatId, id);
}
