import { isDirectChat } from '../../../../common/chats/direct-pair.ts';
import { OstrelError } from '../../../../common/errors.ts';
import type { Services } from '../../../services.ts';
import { isPartnerHere } from '../../../visibility/partner.ts';

type Needs = Pick<Services, 'chats' | 'pcs'>;

/** A partner reads the one-to-one chats of two others, and neither writes nor answers there. */
export function refuseInOthersChat(services: Needs, conversationId: string, personId: string): void {
  if (!isPartnerHere(services, personId) || services.chats.isMember(conversationId, personId)) return;
  const chat = services.chats.get(conversationId);
  if (!chat || !isDirectChat(chat)) return;
  const text = 'This is a chat between two others. Write in a chat of your own: "New chat" opens it.';
  throw new OstrelError('forbidden', text, { details: { conversationId } });
}
