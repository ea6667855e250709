import type { MessageLevel } from '../../../../../common/chats/line-levels.ts';
import { newId } from '../../../../../common/ids.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { hasContent } from '../../../data/drafts/draft.ts';
import { draftOf } from '../../../data/drafts/drafts.ts';
import { awaitDictation, heardSoFar } from '../../../voice/dictation/dictation.ts';
import { elsewhere } from '../../../voice/dictation/words-of-take.ts';
import { dropTranscribing, showTranscribing } from '../../outbox/transcribing.ts';

const noticeMs = 10_000;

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
    const end = await awaitDictation(conversationId);
    if (!hasContent(draftOf(conversationId))) return;
    if (end === 'left') tellUnsent(conversationId);
    if (end !== 'done') return;
  } finally {
    dropTranscribing(conversationId, id);
  }
  await act(as);
}

/** Whoever has pressed "Send" may look elsewhere by now. */
function tellUnsent(conversationId: string): void {
  const body = 'Not all that you said became text. Look at the message, then send it.';
  showToast({ title: 'Not sent yet', body, tone: 'error', ...elsewhere(conversationId) }, noticeMs);
}
