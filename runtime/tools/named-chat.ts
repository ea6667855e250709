import { attempt } from '../../common/attempt.ts';
import { directChatIdOf, openDirectChat } from '../org/chats/direct/open-direct-chat.ts';
import { isTaskId } from '../org/task-rooms/task-room.ts';
import type { Services } from '../services.ts';
import { colleagueView } from '../visibility/colleague-turn.ts';
import { requireMemberIds, spacesCheck } from './resolve-members.ts';

interface Namer {
  agentId: string;
  runId?: string;
}

/** Agents also name a chat by who is in it: that is their 1:1 with them. What nobody is called stays as it was said. */
export function chatNamed(services: Services, namer: Namer, said: string): string {
  const other = memberNamed(services, namer, said);
  return (other && directChatIdOf(services, namer.agentId, other)) || said;
}

/** The same for whoever writes there, and so begins it. Where others' words woke the agent, `chat.direct` looks first. */
export function chatToWriteIn(services: Services, namer: Namer, said: string): string {
  const { agentId, runId } = namer;
  const known = chatNamed(services, namer, said);
  const other = known === said ? memberNamed(services, namer, said) : undefined;
  const context = { services, agent: services.agents.require(agentId), runId };
  const isOpen = other && !colleagueView(services, runId) && !spacesCheck(context, [], [agentId, other]);
  return isOpen ? openDirectChat(services, agentId, other) : known;
}

function memberNamed(services: Services, { agentId, runId }: Namer, said: string): string | undefined {
  const agent = services.agents.get(agentId);
  if (!agent || isTaskId(services, said) || services.chats.get(said)) return undefined;
  const [other] = attempt(() => requireMemberIds({ services, agent, runId }, [said])) ?? [];
  return other === agentId ? undefined : other;
}
