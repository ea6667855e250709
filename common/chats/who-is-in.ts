import type { Member } from '../records/conversation.ts';
import { compareText } from '../text/compare-text.ts';

/** Oldest first, and people first among those who joined together. */
export function memberOrder(a: Member, b: Member): number {
  const isPerson = ({ kind }: Member) => Number(kind === 'human');
  return a.joinedAt - b.joinedAt || isPerson(b) - isPerson(a) || compareText(a.memberId, b.memberId);
}

/** Of all who were in the chat, one is left. `members` has those who left, too. */
export function isDeserted(members: readonly Member[]): boolean {
  return members.length > 1 && members.filter(({ leftAt }) => leftAt === undefined).length === 1;
}
