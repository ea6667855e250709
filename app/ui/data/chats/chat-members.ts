import { directPairOf } from '../../../../common/chats/direct-pair.ts';
import { agentIdsOf } from '../../../../common/chats/members.ts';
import { humanId } from '../../../../common/ids.ts';
import type { ChatSummary, Member } from '../../../../common/records/conversation.ts';

type WithMembers = Pick<ChatSummary, 'members' | 'settings'>;

export function activeMembers({ members }: WithMembers): Member[] {
  return members.filter(({ leftAt }) => leftAt === undefined);
}

export function agentMembers(chat: WithMembers): string[] {
  return agentIdsOf(activeMembers(chat));
}

/** The one other member of a chat between the person and somebody. */
export function chatPartner(chat: WithMembers): Member | undefined {
  const [partner, another] = activeMembers(chat).filter(({ memberId }) => memberId !== humanId);
  return another ? undefined : partner;
}

/** The person's chat with a colleague. */
export function isWithPerson(chat?: WithMembers): boolean {
  return chat !== undefined && chatPartner(chat)?.kind === 'human';
}

/** The agent of the person's one-to-one chat with it. */
export function directPartnerAgent(chat: WithMembers, agents: ReadonlyMap<string, unknown>): string | undefined {
  const pair = directPairOf(chat.settings, activeMembers(chat));
  return pair?.includes(humanId) ? pair.find((id) => agents.has(id)) : undefined;
}
