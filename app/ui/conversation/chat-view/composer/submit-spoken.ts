import type { MessageLevel } from '../../../../../common/chats/line-levels.ts';
import { newId } from '../../../../../common/ids.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { hasContent } from '../../../data/drafts/draft.ts';
import { draftOf } from '../../../data/drafts/drafts.ts';
import { awaitDictation, heardSoFar } from '../../../voice/dictation/dictation.ts';
import { dropTranscribing, showTranscribing } from '../../outbox/transcribing.ts';

/** The line shows while its words are still being heard, and `act` sends it once they have come. */
export async function submitSpoken(
  { id: conversationId }: Chat,
  act: (as: MessageLevel | undefined) => Promise<void>,
  as?: MessageLevel,
): Promise<void> {
  const id = newId('msg');
  const { text, attachments } = draftOf(conversationId);
  showTranscribing({ id, conversationId, body: text.trim(), attachments }, heardSoFar(conversationId));
  try {
    if (!(await awaitDictation(conversationId)) || !hasContent(draftOf(conversationId))) return;
  } finally {
    dropTranscribing(conversationId, id);
  }
  await act(as);
}
