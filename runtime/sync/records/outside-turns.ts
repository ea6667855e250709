import { SerialQueue } from '../../../common/serial-queue.ts';
import type { OutsideKind } from '../kinds/sync-kind.ts';

/** One step at a time for each record outside the database. */
export class OutsideTurns {
  readonly #queues = new Map<string, { queue: SerialQueue; waiting: number }>();
  /** Nobody marks a change there, so what an arrival causes must not be taken for one. */
  readonly #arriving = new Set<string>();

  isArriving(kind: string, key: string): boolean {
    return this.#arriving.has(`${kind}/${key}`);
  }

  /** No step of that record is under way. */
  isFree(kind: OutsideKind, key: string): boolean {
    return !this.#queues.has(`${kind.name}/${key}`);
  }

  /** One step for several records, all of them free. */
  async runTogether(kind: OutsideKind, keys: readonly string[], step: () => Promise<void>): Promise<void> {
    let end = () => {};
    const ended = new Promise<void>((resolve) => {
      end = resolve;
    });
    for (const key of keys) void this.run(kind, key, () => ended);
    try {
      await step();
    } finally {
      end();
    }
  }

  async run<Result>(kind: OutsideKind, key: string, step: () => Promise<Result>): Promise<Result> {
    const tag = `${kind.name}/${key}`;
    const place = this.#queues.get(tag) ?? { queue: new SerialQueue(), waiting: 0 };
    this.#queues.set(tag, place);
    place.waiting++;
    try {
      return await place.queue.run(step);
    } finally {
      if (--place.waiting === 0) this.#queues.delete(tag);
    }
  }

  arrive<Result>(kind: OutsideKind, key: string, step: () => Promise<Result>): Promise<Result> {
    const tag = `${kind.name}/${key}`;
    return this.run(kind, key, async () => {
      this.#arriving.add(tag);
      try {
        return await step();
      } finally {
        this.#arriving.delete(tag);
      }
    });
  }
}
