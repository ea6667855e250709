import { SerialQueue } from '../../../../common/serial-queue.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { idbKv, type KeyValueStore } from '../../foundation/storage/idb-kv.ts';
import { forgetUnwritten, noteUnwritten, unwrittenValues } from '../../foundation/storage/write-ahead.ts';
import { type DeliveryOptions, OutboxDelivery, type Outcome } from './outbox-delivery.ts';

interface OutboxKind<Item> {
  prefix: string;
  key(item: Item): string;
  at(item: Item): number;
  valid(value: unknown): value is Item;
  /** Too large for the page's memory, where they stay only until they are written. */
  large?: true;
}

/** A step of the store may never end once the disk was full. */
const mostStepMs = 5 * secondMs;

/** Records that wait for the runtime and outlive the page. While the store fails or hangs, they live in memory. */
export class Outbox<Item> {
  readonly #memory = new Map<string, Item>();
  /** The keys of memory that have reached the store. */
  readonly #written = new Set<string>();
  readonly #queue = new SerialQueue();
  /** Has not ended in time. Until it does, nothing waits for the store. */
  #hanging?: Promise<unknown>;

  constructor(
    readonly kind: OutboxKind<Item>,
    private readonly store: KeyValueStore | null = idbKv,
  ) {}

  /** The record survives a reload from the moment of the call; a large one from the moment when it is written. */
  async put(item: Item): Promise<void> {
    const { at, large, valid } = this.kind;
    const key = this.kind.key(item);
    const storeKey = this.kind.prefix + key;
    this.#memory.set(key, item);
    this.#written.delete(key);
    if (!large) noteUnwritten(storeKey, item);
    await this.run(async (store) => {
      await store.set(storeKey, item);
      if (this.#memory.get(key) !== item) return;
      if (large) {
        this.#memory.delete(key);
        return;
      }
      forgetUnwritten(storeKey, (record) => valid(record) && at(record) > at(item));
      this.#written.add(key);
    });
  }

  /** There may be room now for what the store has refused. */
  async writeAgain(): Promise<void> {
    for (const [key, item] of this.#memory) if (!this.#written.has(key)) await this.put(item);
  }

  async get(key: string): Promise<Item | undefined> {
    return this.#memory.get(key) ?? (await this.list()).find((item) => this.kind.key(item) === key);
  }

  /** With `until`, a newer record that another tab has put in its place stays. */
  async remove(key: string, until = Infinity): Promise<void> {
    const { prefix, at, valid } = this.kind;
    const held = this.#memory.get(key);
    if (held && at(held) > until) return;
    this.#memory.delete(key);
    this.#written.delete(key);
    const isNewer = (record: unknown) => valid(record) && at(record) > until;
    await this.run(async (store) => {
      if (!isNewer(await store.get(prefix + key))) await store.remove(prefix + key);
    });
    // Not before: the store may hold an older record, which would come back if the page died in between.
    if (!this.#memory.has(key)) forgetUnwritten(prefix + key, isNewer);
  }

  /** Oldest first. */
  async list(): Promise<Item[]> {
    const { prefix, key, at, valid } = this.kind;
    const stored = await this.run((store) => store.values(prefix));
    if (stored) this.#forgetRemoved(new Set(stored.filter(valid).map(key)));
    const items = new Map(this.#memory);
    for (const item of [...unwrittenValues(prefix), ...(stored ?? [])].filter(valid)) {
      if (!items.has(key(item))) items.set(key(item), item);
    }
    return [...items.values()].sort((a, b) => at(a) - at(b));
  }

  /** Runs after all earlier work on the store; a failure gives nothing, and so does work that doesn't end in time. */
  run<T>(work: (store: KeyValueStore) => Promise<T>): Promise<T | undefined> {
    const { store } = this;
    return this.#queue.run(async () => {
      const step = store && work(store).catch(() => undefined);
      if (!step || this.#hanging) return undefined;
      if (await waitAtMost(mostStepMs, step)) return step;
      this.#hanging = step.finally(() => (this.#hanging = undefined));
      return undefined;
    });
  }

  delivery(send: (item: Item) => Promise<Outcome>, options: DeliveryOptions<Item> = {}): OutboxDelivery<Item> {
    return new OutboxDelivery(this, send, options);
  }

  /** Another tab has delivered these or taken them back, and this one must not do so again. */
  #forgetRemoved(storedKeys: ReadonlySet<string>): void {
    for (const key of this.#written) {
      if (storedKeys.has(key)) continue;
      this.#written.delete(key);
      this.#memory.delete(key);
    }
  }
}
