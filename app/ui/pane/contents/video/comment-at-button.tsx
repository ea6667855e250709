import type { ReadonlySignal } from '@preact/signals';
import { mediaTimeText } from '../../../../../common/media/media-time.ts';
import type { MediaEntry } from '../../../../../common/records/media-entry.ts';
import { Button } from '../../../controls/button.tsx';
import { draftOf, updateDraft } from '../../../data/drafts/drafts.ts';
import { showChatArea } from '../../../foundation/chat-area.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { composerPrefill, fullPane, workspaceSheetOpen } from '../../../foundation/page-signals.ts';
import { activeChatId, navigate } from '../../../foundation/routes/router.ts';
import { clipToken } from './renders.ts';

interface CommentAtProps {
  conversationId: string;
  video: MediaEntry;
  videos: readonly MediaEntry[];
  playheadMs: ReadonlySignal<number>;
}

export function CommentAtButton({ conversationId, video, videos, playheadMs }: CommentAtProps) {
  function comment(): void {
    const typed = draftOf(conversationId).text;
    const text = typed + (/\S$/.test(typed) ? '\n' : '') + clipToken(video, playheadMs.peek(), videos);
    updateDraft(conversationId, { text });
    // The pane may lie over the composer.
    fullPane.value = false;
    if (compactLayout.peek()) {
      workspaceSheetOpen.value = false;
      showChatArea(conversationId, false);
    }
    if (activeChatId.peek() !== conversationId) navigate({ view: 'chat', id: conversationId });
    composerPrefill.value = { conversationId, text };
  }
  return <Button icon="chat-text" onClick={comment}>{`Comment at ${mediaTimeText(playheadMs.value)}`}</Button>;
}
