import { humanId } from '../../../../common/ids.ts';
import { activeMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { draftOf } from '../../data/drafts/drafts.ts';
import { linePreview, lineSummary } from '../../data/lines/line-preview.ts';
import { lastShownLine } from '../../data/lines/lines-store.ts';
import { allAgentsById, runsInChat } from '../../data/organisation.ts';
import { liveRunText } from '../live-run-text.ts';

const previewLength = 120;

/** The open chat's draft is in plain sight, so its row does not repeat it. */
export function rowPreview(chat: Chat, isOpen: boolean): { text: string; isDraft?: boolean } {
  const draft = isOpen ? '' : linePreview(draftOf(chat.id).text, previewLength);
  if (draft) return { text: `Draft: ${draft}`, isDraft: true };

  const line = lastShownLine(chat.id);
  if (!line) return { text: '' };
  const text = line.state === 'streaming' ? '' : lineSummary(line, previewLength);
  if (!text) return { text: runsInChat(chat.id).slice(0, 1).map(liveRunText).join() };

  const author = line.authorId === humanId ? 'You' : allAgentsById.value.get(line.authorId)?.name;
  return { text: author && activeMembers(chat).length > 2 ? `${author}: ${text}` : text };
}
