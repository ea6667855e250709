import type { Agent } from '../../../common/records/agent.ts';
import { presentTexts } from '../../../common/text/present-texts.ts';
import type { AvatarLook } from '../controls/avatars/avatar.tsx';
import { agentStatus } from '../data/agent-status.ts';
import './agent-status-avatar.css';
import { Avatar } from '../controls/avatars/avatar.tsx';

export function AgentStatusAvatar({
  agent,
  size = 30,
  onClick,
}: { agent: Agent } & Pick<AvatarLook, 'size' | 'onClick'>) {
  const { id, name, avatar, archivedAt } = agent;
  const { key, label, tip } = agentStatus(agent);
  const plain = key === 'idle' || archivedAt !== undefined;
  return (
    <Avatar
      agent
      name={name}
      avatar={avatar}
      seed={id}
      size={size}
      working={key === 'working'}
      class={plain || key === 'working' ? undefined : `status-dot ${key}`}
      title={plain ? name : presentTexts([`${name} · ${label}`, tip]).join('. ')}
      onClick={onClick}
    />
  );
}
