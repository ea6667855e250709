import { totalmem } from 'node:os';
import { countOf } from '../../../common/text/cut-text.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import type { Services } from '../../services.ts';
import { ProcessList, readProcessMemory } from './process-list.ts';
import { RamGate } from './ram-gate.ts';
import { RamProbe } from './ram-probe.ts';
import { ramHeadroom } from './ram-reading.ts';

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

/** Closes what nobody is using, and names it. One side's failure does not hold up the other. */
export async function relieveRam({ engines, host, log }: Services): Promise<string | undefined> {
  const released = await Promise.allSettled(engines.all().map(async (engine) => engine.releaseIdle?.()));
  const processes = released.reduce(
    (sum, result) => sum + (result.status === 'fulfilled' ? (result.value ?? 0) : 0),
    0,
  );
  const tabs = (await host.memory?.relieve().catch(() => undefined))?.tabs ?? 0;
  log.info('memory relief', { processes, tabs });
  const closed = [
    processes > 0 && countOf(processes, 'idle engine process', 'idle engine processes'),
    tabs > 0 && countOf(tabs, 'hidden browser page'),
  ];
  return closed.filter(Boolean).join(', ') || undefined;
}
