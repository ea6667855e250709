import type { Database } from './database.ts';

// Fake timers of a test must not keep it.
const later = setImmediate;

/**
 * What was read holds until something is written, and no longer than the step: others may write to the file, too. For what is
 * asked by the hundred. Nobody may change what it gives.
 */
export class ReadOnce {
  readonly #values = new Map<string, unknown>();
  #writes = -1;

  constructor(private readonly db: Pick<Database, 'writes'>) {}

  /** How much is held. */
  get size(): number {
    this.#dropOld();
    return this.#values.size;
  }

  get<T>(key: string, read: () => T): T {
    this.#dropOld();
    if (this.#values.has(key)) return this.#values.get(key) as T;
    const { writes } = this.db;
    const value = read();
    // Reading may write, as where somebody had no number yet.
    if (writes !== this.db.writes) return value;
    if (this.#values.size === 0) later(() => this.#values.clear()).unref();
    this.#values.set(key, value);
    return value;
  }

  #dropOld(): void {
    if (this.#writes !== this.db.writes) this.#values.clear();
    this.#writes = this.db.writes;
  }
}
