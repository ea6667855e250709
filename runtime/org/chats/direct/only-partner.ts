import type { Services } from '../../../services.ts';

/** The person with whom the member is alone in the chat. What is said or asked there is for them, and for no agent. */
export function onlyPartner({ chats }: Pick<Services, 'chats'>, chatId: string, memberId: string): string | undefined {
  const [partner, another] = chats.members(chatId).filter((member) => member.memberId !== memberId);
  return partner?.kind === 'human' && !another ? partner.memberId : undefined;
}
