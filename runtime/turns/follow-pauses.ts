import type { Services } from '../services.ts';
import { armOpenWorkCheckIn } from './check-ins/arm-open-work-check-in.ts';

/** An agent that was paused takes up its open work on the PC where it works, wherever the person lets it go on. */
export function followPauses(services: Services): () => void {
  const { agents, bus, clock } = services;
  const paused = new Set(agents.list().flatMap(({ id, status }) => (status === 'paused' ? id : [])));
  return bus.on('agent.upserted', ({ id, status }) => {
    if (status === 'paused') paused.add(id);
    else if (paused.delete(id)) armOpenWorkCheckIn(services, id, clock.now());
  });
}
