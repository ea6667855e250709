import { countOf } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';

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
