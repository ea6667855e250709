import { agentIdsOf } from '../../../../../common/chats/members.ts';
import { mentionsIn } from '../../../../../common/chats/mentions.ts';
import { newId } from '../../../../../common/ids.ts';
import { activeMembers } from '../../../data/chats/chat-members.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { hasContent } from '../../../data/drafts/draft.ts';
import { clearAndSaveDraft, draftOf } from '../../../data/drafts/drafts.ts';
import { activeAgentsById } from '../../../data/organisation.ts';
import { queueMessage } from '../../outbox/message-outbox.ts';

/** Moves the chat's draft into the outbox. The line is safe there before the draft is emptied. */
export function sendComposer(chat: Chat): void {
  const draft = draftOf(chat.id);
  if (!hasContent(draft)) return;
  const body = draft.text.trim();
  const agents = agentIdsOf(activeMembers(chat)).flatMap((id) => activeAgentsById.value.get(id) ?? []);
  const mentions = mentionsIn(body, agents);
  queueMessage({
    ...draft,
    id: newId('msg'),
    conversationId: chat.id,
    at: Date.now(),
    body,
    mentions,
    as: draft.level,
  });
  clearAndSaveDraft(chat.id);
}
