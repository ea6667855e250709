import { batch } from '@preact/signals';

/** An answer may be older than the events that overtook it: they wait while a read is out, and are applied after it. */
export class HeldEvents {
  #reads = 0;
  #held: (() => void)[] = [];

  apply(change: () => void): void {
    if (this.#reads > 0) this.#held.push(change);
    else change();
  }

  async during(read: () => Promise<void>): Promise<void> {
    this.#reads++;
    try {
      await read();
    } finally {
      if (--this.#reads === 0)
        batch(() => {
          for (const change of this.#held.splice(0)) change();
        });
    }
  }
}
