import type { Agent } from '../../../common/records/agent.ts';
import { agentForColleague } from '../../visibility/visible-agents.ts';
import type { ChatCallerView } from '../callers/chat-caller.ts';

export function agentForCaller({ person }: ChatCallerView, agent: Agent): Agent {
  return person ? agentForColleague(person.id, agent, person.role === 'ceo') : agent;
}
