import { pauseOf } from '../../../common/org/agent-pause.ts';
import type { Services } from '../../services.ts';
import { nameHere } from '../../visibility/member-names.ts';

/** Why the agent begins nothing of what it is given now, for a voice that has just promised it; nothing when it may. */
export function whyIdle(services: Services, agentId: string): string | undefined {
  const { workStop, agents, dispatcher } = services;
  const agent = agents.get(agentId);
  const name = agent?.name ?? 'The agent';
  const person = nameHere(services);
  if (workStop.holds('turns')) return `All agent work is stopped: ${name} begins once ${person} presses Resume.`;
  const pause = agent && pauseOf(agent);
  if (pause) return pause.promised(person);
  const held = dispatcher.heldWork(agentId);
  return held && `${name} cannot begin yet. ${held.why}`;
}
