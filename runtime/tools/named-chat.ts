import { attempt } from '../../common/attempt.ts';
import { directChatIdOf } from '../org/chats/direct/open-direct-chat.ts';
import { isTaskId } from '../org/task-rooms/task-room.ts';
import type { Services } from '../services.ts';
import { requireMemberIds } from './resolve-members.ts';

/** Agents also name a chat by who is in it: that is their 1:1 with them, once there is one. */
export function chatNamed(services: Services, agentId: string, said: string, runId?: string): string {
  const agent = services.agents.get(agentId);
  if (!agent || isTaskId(services, said) || services.chats.get(said)) return said;
  const [other = agentId] = attempt(() => requireMemberIds({ services, agent, runId }, [said])) ?? [];
  return (other !== agentId && directChatIdOf(services, agentId, other)) || said;
}
