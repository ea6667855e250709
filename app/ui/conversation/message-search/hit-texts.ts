import type { SearchHit } from '../../../../common/chats/method-answers.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { hiddenKeys } from '../../data/lines/hidden-keys.ts';
import { isOwnLine } from '../../data/lines/line.ts';
import { linePreview } from '../../data/lines/line-preview.ts';
import { authorName } from '../../data/organisation.ts';
import { previewAroundMatch } from '../chat-list/around-match.ts';

/** The words around the match. Keys that were pasted into the line stay hidden. */
export function hitText({ message, snippet }: SearchHit, query: string): string {
  return previewAroundMatch(linePreview(hiddenKeys({ ...message, body: snippet || message.body }).masked, 200), query);
}

/** Who wrote it, and in which chat when one is given. */
export function hitSource({ message }: SearchHit, place?: string): string {
  const author = isOwnLine(message) ? 'You' : authorName(message.authorId);
  return author === place ? author : presentTexts([author, place]).join(' · ');
}

export function hitPlace({ message, conversationTitle }: SearchHit): string {
  const chat = chatsById.get(message.conversationId);
  return chat && !chat.task ? chatTitle(chat) : conversationTitle;
}
