import { attempt } from '../../../../common/attempt.ts';
import { OstrelError } from '../../../../common/errors.ts';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import type { Message } from '../../../../common/records/message.ts';
import type { Services } from '../../../services.ts';
import { companyPcOf } from '../../../visibility/company-chats.ts';
import { isPartnerHere, refuseInOthersChat } from '../../../visibility/partner.ts';

type Needs = Parameters<typeof companyPcOf>[0] & Pick<Services, 'chats' | 'pcs'>;

/**
 * Who may write in a chat: asked of all that is sent and planned, of what people edit, and of agents' answers. What an agent has
 * said in a chat that is closed to it by then reaches nobody, and the agent is told so (`chatBlockTarget`).
 */
export function refuseWriter(
  services: Needs,
  conversationId: string,
  { authorId, authorKind }: Pick<Message, 'authorId' | 'authorKind'>,
): void {
  const isOthers = authorKind === 'agent' || (isPersonId(authorId) && !isPartnerHere(services, authorId));
  // In a chat of the company that they work for, nobody else would ever see it.
  const mustBeIn = isOthers || (authorId === humanId && companyPcOf(services, conversationId) !== undefined);
  if (mustBeIn && !services.chats.isMember(conversationId, authorId))
    throw new OstrelError('forbidden', 'Only members can post in this chat.', { details: { conversationId } });
  refuseInOthersChat(services, conversationId, authorId);
}

export function agentMayWrite(services: Needs, conversationId: string, agentId: string): boolean {
  const check = () => {
    refuseWriter(services, conversationId, { authorId: agentId, authorKind: 'agent' });
    return true;
  };
  return attempt(check) === true;
}
