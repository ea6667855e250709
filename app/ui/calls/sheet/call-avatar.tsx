import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Avatar, type AvatarLook } from '../../controls/avatars/avatar.tsx';
import { allAgentsById, peopleById } from '../../data/organisation.ts';

/** Also for somebody whom this page does not know. */
export function CallAvatar({ id, name, ...look }: AvatarLook & { id: string; name: string }) {
  const known = allAgentsById.value.has(id) || peopleById.value.has(id);
  return known ? <AgentAvatar agentId={id} {...look} /> : <Avatar agent name={name} seed={id} {...look} />;
}
