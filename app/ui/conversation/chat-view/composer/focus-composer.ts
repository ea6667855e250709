import { draftOf } from '../../../data/drafts/drafts.ts';
import { composerPrefill } from '../../../foundation/page-signals.ts';

/** Handed its own draft, the composer only takes the caret. */
export function focusComposer(conversationId: string): void {
  composerPrefill.value = { conversationId, text: draftOf(conversationId).text };
}
