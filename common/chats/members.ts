import { isHumanId } from '../ids.ts';
import type { Member, MemberKind } from '../records/conversation.ts';
import { compareText } from '../text/compare-text.ts';
import { isExternalId } from './external-ids.ts';

export function agentIdsOf(members: readonly Member[]): string[] {
  return members.filter((member) => member.kind === 'agent').map((member) => member.memberId);
}

export function hasMember(members: readonly Member[], memberId: string): boolean {
  return members.some((member) => member.memberId === memberId);
}

/** The agent that holds the lead's role. */
export function leadIdOf(members: readonly Member[]): string | undefined {
  return members.find((member) => member.kind === 'agent' && member.role === 'lead')?.memberId;
}

/** Oldest first, and people first among those who joined together. */
export function memberOrder(a: Member, b: Member): number {
  const isPerson = ({ kind }: Member) => Number(kind === 'human');
  return a.joinedAt - b.joinedAt || isPerson(b) - isPerson(a) || compareText(a.memberId, b.memberId);
}

/** Of all who were in the chat, one is left. `members` has those who left, too. */
export function isDeserted(members: readonly Member[]): boolean {
  return members.length > 1 && members.filter(({ leftAt }) => leftAt === undefined).length === 1;
}

export function memberKindOf(memberId: string): MemberKind {
  if (isHumanId(memberId)) return 'human';
  return isExternalId(memberId) ? 'external' : 'agent';
}
