import { externalName, isExternalAgentId } from '../../../common/chats/external-ids.ts';
import { mentionsIn } from '../../../common/chats/mentions.ts';
import type { Member } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Services } from '../../services.ts';

/** The outside agents among the members that a line names. */
export function externalMentions(line: Message, members: readonly Member[]): string[] {
  const outsiders = members
    .filter(({ memberId, leftAt }) => isExternalAgentId(memberId) && memberId !== line.authorId && leftAt === undefined)
    .map(({ memberId }) => ({ id: memberId, name: externalName(memberId) }));
  if (outsiders.length === 0) return [];
  const named = [...line.mentions, ...mentionsIn(line.body, outsiders)];
  return outsiders.map(({ id }) => id).filter((id) => named.includes(id));
}

export function announceExternalMentions(
  services: Pick<Services, 'bus'>,
  line: Message,
  memberIds: readonly string[],
): void {
  const { conversationId, id: messageId, seq } = line;
  for (const memberId of memberIds) services.bus.emit('external.mention', { conversationId, memberId, messageId, seq });
}
