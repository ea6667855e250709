import type { LiveCallAgent } from '../../../../common/records/call.ts';
import { liveRunText } from '../../conversation/live-run-text.ts';
import { mainRunOf } from '../../data/organisation.ts';
import { agentWorkLabel } from '../labels/call-agents.ts';

/** What an agent does now, in the words that its chats have for it. `before` is what was put on hold. */
export function shownWork(agent: LiveCallAgent, before?: string): string {
  const run = mainRunOf(agent.agentId);
  // The call's own note begins with the agent's name, for whoever reads several of them.
  const withoutName = (text?: string) => text?.replace(`${agent.name}: `, '');
  const doing = run ? liveRunText(run) : withoutName(agent.doing);
  return agentWorkLabel({ ...agent, doing }, withoutName(before) ?? doing);
}
