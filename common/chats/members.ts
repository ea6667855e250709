import { isHumanId } from '../ids.ts';
import type { Member, MemberKind } from '../records/conversation.ts';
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

export function memberKindOf(memberId: string): MemberKind {
  if (isHumanId(memberId)) return 'human';
  return isExternalId(memberId) ? 'external' : 'agent';
}
