import { isAgentPaused } from '../../common/org/is-agent-paused.ts';
import type { Services } from '../services.ts';
import { armOpenWorkCheckIn } from './check-ins/check-ins.ts';

/** An agent that was paused takes up its open work on the PC where it works, wherever the person lets it go on. */
export function followPauses(services: Services): () => void {
  const { agents, bus, clock } = services;
  const paused = new Set(agents.list().flatMap((agent) => (isAgentPaused(agent) ? agent.id : [])));
  return bus.on('agent.upserted', (agent) => {
    if (isAgentPaused(agent)) paused.add(agent.id);
    else if (paused.delete(agent.id)) armOpenWorkCheckIn(services, agent.id, clock.now());
  });
}
