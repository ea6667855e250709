import { attempt } from '../../../common/attempt.ts';
import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { longestTimerMs, type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { Mapping, PortMapper } from './port-mapper.ts';

/** Keeps the router's way to a port of this PC open for as long as the port is. */
export class PortMapKeeper {
  /** One at a time: an attempt given up late would take away the mapping of the next. */
  readonly #attempts = new SerialQueue();
  #mapping?: Mapping;
  #port = 0;
  /** Changes with every start and stop, and whatever was begun before counts no more. */
  #run = 0;
  #misses = 0;
  #timer: unknown;

  constructor(
    private readonly mapper: Pick<PortMapper, 'map'>,
    private readonly onChange: (url: string | undefined) => void,
    private readonly timers: Timers = unrefTimers,
  ) {}

  get url(): string | undefined {
    return this.#mapping?.url;
  }

  start(port: number): void {
    if (port === this.#port && this.#mapping) return;
    void this.stop();
    this.#port = port;
    this.renew();
  }

  /** At once: another network has another router. */
  renew(): void {
    if (this.#port === 0) return;
    this.timers.clear(this.#timer);
    const run = ++this.#run;
    void this.#attempts.run(() => this.#map(run));
  }

  /** Resolves when the router has been told. */
  async stop(): Promise<void> {
    const mapping = this.#mapping;
    this.#run++;
    this.timers.clear(this.#timer);
    this.#mapping = undefined;
    this.#port = 0;
    this.#misses = 0;
    if (mapping) attempt(() => this.onChange(undefined));
    await this.#attempts.run(() => remove(mapping));
  }

  async #map(run: number): Promise<void> {
    if (run !== this.#run) return;
    const mapping = await this.mapper.map(this.#port);
    if (run !== this.#run) return remove(mapping);
    const before = this.url;
    this.#mapping = mapping;
    if (mapping) this.#misses = 0;
    else if (before || this.#misses > 0) this.#misses++;
    if (mapping?.url !== before) attempt(() => this.onChange(mapping?.url));
    // A router that never gave a mapping will not give one later.
    if (!mapping && this.#misses === 0) return;
    const delay = mapping
      ? Math.max(minuteMs, (mapping.lease * secondMs) / 2)
      : backoffDelay(this.#misses, backoffTable.work);
    this.#timer = this.timers.set(() => this.renew(), Math.min(delay, longestTimerMs));
  }
}

async function remove(mapping: Mapping | undefined): Promise<void> {
  // It ends by itself with its lease.
  await mapping?.remove().catch(() => {});
}
