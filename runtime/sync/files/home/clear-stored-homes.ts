import type { Device } from '../../../../common/records/device.ts';
import { guarded } from '../../../../machine/log/log.ts';
import { knows } from '../../../devices/known-since.ts';
import type { Services } from '../../../services.ts';

const done = ['bridge', 'homes-follow'] as const;

/**
 * Once in a company's life, every agent becomes at home on all of its person's PCs: older versions noted for each the PCs
 * that there were. Waits until all PCs have told what they know and understand it.
 */
export function clearStoredHomes(
  services: Pick<Services, 'clock' | 'log' | 'kv' | 'bus' | 'pcs' | 'sync' | 'agents'>,
): () => void {
  const { sync, bus, pcs, log } = services;
  const heard = new Set<string>();
  const clear = () => guarded(log, 'stored homes not looked at', () => clearOnce(services, heard));
  const stops = [
    sync.links.join({
      steady({ id }) {
        heard.add(id);
        clear();
      },
    }),
    bus.onMany('device.upserted', clear),
  ];
  if (pcs.self()) clear();
  return () => {
    for (const stop of stops) stop();
  };
}

function clearOnce(
  { kv, pcs, agents, clock, log }: Pick<Services, 'clock' | 'log' | 'kv' | 'pcs' | 'agents'>,
  heard: ReadonlySet<string>,
): void {
  if (kv.has(...done)) return;
  const isReady = (pc: Device) => heard.has(pc.id) && pc.caps.version !== undefined && knows(pc, 'homesFollow');
  if (!pcs.own().every(isReady)) return;
  // First, for each change below is told to those who listen here.
  kv.set(...done, true, clock.now());
  for (const { id, homes = [] } of agents.list({ includeArchived: true })) {
    if (homes.length === 0) continue;
    const cleared = guarded(log, 'stored homes not cleared', () => agents.update(id, { homes: [] }), { agentId: id });
    if (cleared) log.info('stored homes cleared', { agentId: id, homes });
  }
}
