import { totalmem } from 'node:os';
import { unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { ProcessList, readProcessMemory } from './process-list.ts';
import { RamGate } from './ram-gate.ts';
import { RamProbe } from './ram-probe.ts';
import { ramHeadroom } from './ram-reading.ts';
import { relieveRam } from './relieve-ram.ts';

export function buildRamGate(services: Services): RamGate {
  const now = () => performance.now();
  const probe = new RamProbe(now, services.host.memory);
  const programs = new ProcessList(readProcessMemory, now);
  return new RamGate({
    enabled: () => services.settings.get().preferences.memoryAwareTurns,
    waitingForSplit: (splitId) => services.splits.waitingForSplit(splitId),
    read: () => probe.read(),
    headroom: ramHeadroom(totalmem()),
    now,
    schedule(recheck, ms) {
      const timer = unrefTimers.set(recheck, ms);
      return () => unrefTimers.clear(timer);
    },
    relieve: () => relieveRam(services),
    longWait: () => services.log.warn('turns wait long for memory – see the Memory line'),
    apps: () => programs.list(),
  });
}
