import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import type { PowerEvent } from '../../../common/desktop/host-adapter.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { runSystemTool, thisSystem } from '../../../machine/processes/process-system.ts';

const linuxSupplies = '/sys/class/power_supply';

/** Tells when this computer goes on battery, and back. */
export class PowerSource {
  readonly #listeners = new Set<(event: PowerEvent) => void>();
  #timer?: NodeJS.Timeout;
  #event: PowerEvent = 'ac';

  constructor(private readonly readsBattery = isOnBattery) {}

  listen(listener: (event: PowerEvent) => void): () => void {
    this.#listeners.add(listener);
    this.#timer ??= setInterval(() => void this.#look(), minuteMs).unref();
    if (this.#event === 'ac') void this.#look();
    else queueMicrotask(() => listener(this.#event));
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size > 0) return;
      clearInterval(this.#timer);
      this.#timer = undefined;
    };
  }

  async #look(): Promise<void> {
    const event = (await this.readsBattery()) ? 'battery' : 'ac';
    if (event === this.#event) return;
    this.#event = event;
    for (const listener of this.#listeners) attempt(() => listener(event));
  }
}

/** False where the system does not say. */
async function isOnBattery(): Promise<boolean> {
  if (process.platform === 'darwin')
    return (await runSystemTool(thisSystem, 'pmset', ['-g', 'batt']))?.includes("'Battery Power'") ?? false;
  return process.platform === 'linux' && suppliesAreOff(linuxSupplies);
}

/** Whether the computer has a mains supply, and none gives power. */
export function suppliesAreOff(folder: string): boolean {
  const read = (supply: string, file: string) =>
    attempt(() => readFileSync(join(folder, supply, file), 'utf8').trim()) ?? '';
  const supplies = (attempt(() => readdirSync(folder)) ?? []).filter((supply) =>
    ['Mains', 'USB'].includes(read(supply, 'type')),
  );
  return supplies.length > 0 && supplies.every((supply) => read(supply, 'online') === '0');
}
