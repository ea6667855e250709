import { isExternalId } from '../../../../common/chats/external-ids.ts';
import { humanId, isPersonId } from '../../../../common/ids.ts';
import { agentRecords, authorName, peopleById, personIdentity } from '../../data/organisation.ts';
import { Avatar, type AvatarLook } from './avatar.tsx';

/** Any member: an agent, a colleague, an outsider or the person. */
export function AgentAvatar({ agentId, ...look }: AvatarLook & { agentId: string }) {
  if (agentId === humanId) return <OwnAvatar {...look} />;
  const agent = agentRecords.get(agentId);
  const member = agent ?? peopleById.value.get(agentId);
  const name = member || isExternalId(agentId) ? authorName(agentId) : '?';
  const avatar = member?.avatar.value ? member.avatar : undefined;
  const isAgent = member ? member === agent : !isPersonId(agentId);
  return <Avatar name={name} avatar={avatar} seed={agentId} agent={isAgent} {...look} />;
}

export function OwnAvatar(look: AvatarLook) {
  return <Avatar {...personIdentity()} seed={humanId} {...look} />;
}
