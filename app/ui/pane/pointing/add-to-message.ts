import type { Attachment } from '../../../../common/records/message.ts';
import { addAttachments } from '../../conversation/chat-view/composer/attach-files.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { draftOf, updateDraft } from '../../data/drafts/drafts.ts';
import { composerPrefill, fullPane } from '../../foundation/page-signals.ts';

/** Puts something from the pane into the chat's unsent message, where the person goes on writing. */
export function addToMessage(conversationId: string, lines: string, files: readonly Attachment[] = []): void {
  updateDraft(conversationId, { text: withLines(draftOf(conversationId).text, lines) });
  addAttachments(conversationId, files);
  if (currentChatId.peek() !== conversationId) return;
  // The pane may lie over the composer.
  fullPane.value = false;
  composerPrefill.value = { conversationId, text: draftOf(conversationId).text };
}

export function withLines(typed: string, lines: string): string {
  const text = typed.replace(/[ \t]+$/, '');
  if (!lines) return typed;
  return `${text}${text && !/\s$/.test(text) ? '\n' : ''}${lines} `;
}
