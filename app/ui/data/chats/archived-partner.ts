import type { ChatSummary } from '../../../../common/records/conversation.ts';
import { agentRecords, authorName } from '../organisation.ts';
import { chatPartner } from './chat-members.ts';

/** Nobody else is in the chat who could answer a line or a call. */
export function archivedPartnerText(chat: Pick<ChatSummary, 'members' | 'settings'>): string | undefined {
  const id = chatPartner(chat)?.memberId;
  if (!id || agentRecords.get(id)?.archivedAt === undefined) return undefined;
  return `${authorName(id)} is archived and does not answer`;
}
