import type { Power } from '../platform/services.ts';
import type { RuntimeLink } from '../runtime/runtime-link.ts';

/** Tells the runtime when the PC sleeps and wakes, and what it runs on. */
export function passPowerOn(power: Power, link: Pick<RuntimeLink, 'power'>): () => void {
  return power.onEvent((event) => {
    if (event !== 'shutdown') link.power(event);
  });
}
