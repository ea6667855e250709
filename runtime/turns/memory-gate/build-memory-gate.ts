import { totalmem } from 'node:os';
import { unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { relieveMemory } from '../relieve-memory.ts';
import { CommitProbe } from './commit-probe.ts';
import { MemoryGate } from './memory-gate.ts';
import { ramHeadroom } from './memory-reading.ts';
import { ProcessList, readProcessMemory } from './process-list.ts';

export function buildMemoryGate(services: Services): MemoryGate {
  const now = () => performance.now();
  const probe = new CommitProbe(now, services.host.memory);
  const programs = new ProcessList(readProcessMemory, now);
  return new MemoryGate({
    enabled: () => services.settings.get().preferences.memoryAwareTurns,
    waitingForSplit: (splitId) => services.splits.waitingForSplit(splitId),
    read: () => probe.read(),
    headroom: ramHeadroom(totalmem()),
    now,
    schedule(recheck, ms) {
      const timer = unrefTimers.set(recheck, ms);
      return () => unrefTimers.clear(timer);
    },
    relieve: () => relieveMemory(services),
    longWait: () => services.log.warn('turns wait long for memory – see the Memory line'),
    apps: () => programs.list(),
  });
}
