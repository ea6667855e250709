import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import type { Outbox } from './outbox.ts';

export type Outcome = 'sent' | 'waiting' | 'refused';

export interface DeliveryOptions<Item> {
  /** The records to try, in order. */
  list?(): Promise<Item[]>;
  connected?(): boolean;
}

/** Sends an outbox's records one by one, oldest first. One that waits holds back all behind it. */
export class OutboxDelivery<Item> {
  #pass?: Promise<void>;
  #again = false;
  #attempts = 0;
  #retry?: ReturnType<typeof setTimeout>;

  constructor(
    private readonly outbox: Outbox<Item>,
    private readonly send: (item: Item) => Promise<Outcome>,
    private readonly options: DeliveryOptions<Item>,
  ) {}

  /** Delivers whenever the link opens or the network comes back. */
  start(): void {
    // Both keep a listener once, however often it is added.
    rpc.onOpen(this.#trigger);
    addEventListener('online', this.#trigger);
  }

  /** During a pass, makes that pass go round once more. */
  run(): Promise<void> {
    this.#again = true;
    clearTimeout(this.#retry);
    this.#pass ??= this.#runPass();
    return this.#pass;
  }

  readonly #trigger = (): void => void this.run().catch(() => {});

  async #runPass(): Promise<void> {
    let waiting = false;
    try {
      while (this.#again) {
        this.#again = false;
        waiting = await amongTabs(this.outbox.kind.prefix, () => this.#cycle());
      }
    } finally {
      this.#pass = undefined;
    }
    if (waiting && (this.options.connected?.() ?? rpc.isOpen)) {
      this.#retry = setTimeout(this.#trigger, backoffDelay(++this.#attempts, backoffTable.send));
    }
  }

  /** True when a record has to wait. */
  async #cycle(): Promise<boolean> {
    const { key, at } = this.outbox.kind;
    for (const item of await (this.options.list?.() ?? this.outbox.list())) {
      const outcome = await this.send(item);
      if (outcome === 'waiting') return true;
      await this.outbox.remove(key(item), at(item));
      if (outcome === 'sent') this.#attempts = 0;
    }
    return false;
  }
}

/** The tabs of one browser share the store, so they take turns. */
async function amongTabs<T>(name: string, work: () => Promise<T>): Promise<T> {
  const locks = globalThis.navigator?.locks;
  return locks ? await locks.request(`ot.outbox.${name}`, work) : work();
}
