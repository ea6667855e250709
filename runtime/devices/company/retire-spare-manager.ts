import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';

/**
 * A new PC begins with a Manager of its own. When it joins its person's company and that one has never had a turn, it
 * goes as soon as the company's agents are here: nobody could tell two Managers apart.
 */
export function retireSpareManager({ bus, org, pcs, runs, log }: Services): void {
  if (pcs.hasEmployer()) return;
  const stop = bus.on('agent.upserted', ({ deviceId }) => {
    if (pcs.isThisPc(deviceId)) return;
    stop();
    const [spare, ...others] = org.list().filter((agent) => pcs.isThisPc(agent.deviceId));
    if (!spare || others.length > 0 || runs.list(spare.id, 1).length > 0) return;
    guarded(log, 'the spare Manager stays', () => org.archive(spare.id));
  });
}
