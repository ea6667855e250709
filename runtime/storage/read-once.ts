import type { Database } from './database.ts';

/** Somebody beside the runtime may write to the file, too. */
const heldMs = 20;

/** What was read holds until something is written. For what is asked by the hundred in one step; nobody may change it. */
export class ReadOnce {
  readonly #values = new Map<string, unknown>();
  #writes = -1;
  #until = 0;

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
    if (writes === this.db.writes) this.#values.set(key, value);
    return value;
  }

  #dropOld(): void {
    const now = performance.now();
    if (this.#writes === this.db.writes && now < this.#until) return;
    this.#values.clear();
    this.#writes = this.db.writes;
    this.#until = now + heldMs;
  }
}
