import { isPersonLike } from '../../../common/chats/external-ids.ts';
import { agentIdsOf } from '../../../common/chats/members.ts';
import type { Member } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';

/** Wherever it was written: the line names the agent, or nobody where no other agent is. */
export function isMeantFor(
  agentId: string,
  members: readonly Member[],
  { mentions, authorId }: Pick<Message, 'mentions' | 'authorId'>,
): boolean {
  const namesPerson = mentions.some((id) => id !== authorId && isPersonLike(id));
  return mentions.includes(agentId) || (!namesPerson && agentIdsOf(members).every((id) => id === agentId));
}
