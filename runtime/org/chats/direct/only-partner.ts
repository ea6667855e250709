import type { Services } from '../../../services.ts';

type Needs = Pick<Services, 'chats'>;

/** The person with whom the member is alone in the chat. What is said or asked there is for them, and for no agent. */
export function onlyPartner(services: Needs, chatId: string, memberId: string): string | undefined {
  const ids = isOfTwoPeople(services, chatId) ? services.chats.members(chatId).map((member) => member.memberId) : [];
  return ids.includes(memberId) ? ids.find((id) => id !== memberId) : undefined;
}

export function isOfTwoPeople({ chats }: Needs, chatId: string): boolean {
  const members = chats.members(chatId);
  return members.length === 2 && members.every(({ kind }) => kind === 'human');
}
