import { isHumanId } from '../ids.ts';
import type { Member, MemberKind } from '../records/conversation.ts';
import type { Message, ModelHint } from '../records/message.ts';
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

/** The mentioned agents, else the lead, else the first agent. */
export function addressedAgents({ mentions }: Pick<Message, 'mentions'>, members: readonly Member[]): string[] {
  const agentIds = agentIdsOf(members);
  const mentioned = mentions.filter((id) => agentIds.includes(id));
  const fallback = leadIdOf(members) ?? agentIds[0];
  return mentioned.length > 0 || fallback === undefined ? mentioned : [fallback];
}

/** What was picked with a line for one of the agents that it addresses. */
export function hintFor(hint: ModelHint | undefined, agentId: string): ModelHint | undefined {
  return hint?.others?.[agentId] ?? hint;
}

export function memberKindOf(memberId: string): MemberKind {
  if (isHumanId(memberId)) return 'human';
  return isExternalId(memberId) ? 'external' : 'agent';
}
