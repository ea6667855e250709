import type { Database } from '../database.ts';
import { KvStore } from '../kv-store.ts';

const place = ['sync', 'restored'] as const;
const lastTime = ['sync', 'restored-at'] as const;

/** For a data file that an older state has replaced. */
export function noteRestored(db: Database, now: number): void {
  const kv = new KvStore(db);
  kv.set(...place, [], now);
  kv.set(...lastTime, now, now);
}

/** What has not been touched since then came with a backup, so it is no newer than that. */
export function restoredAt(kv: Pick<KvStore, 'get'>): number {
  return kv.get<number>(...lastTime) ?? 0;
}

/**
 * After a restore, the other PCs still have what this one wrote since the backup. Until each of them has sent it, this PC
 * may not say that it holds all its own versions, and a record it removes may be known to others though not to it.
 */
export class Restored {
  readonly #kv: KvStore;
  /** The devices that have sent all they had. Nothing when no restore is behind. */
  #heard: string[] | undefined;

  constructor(db: Database) {
    this.#kv = new KvStore(db);
    this.#heard = this.#kv.get<string[]>(...place);
  }

  get isOpen(): boolean {
    return this.#heard !== undefined;
  }

  /** Others know more of this PC's own versions than it does. */
  open(now: number): void {
    this.#heard = [];
    this.#kv.set(...place, [], now);
  }

  /** That device has sent all it had. Whether it was the last of the company's other PCs. */
  hear(device: string, pcs: readonly string[], now: number): boolean {
    if (!this.#heard) return false;
    this.#heard = [...new Set([...this.#heard, device])];
    // A backup from before the first pairing knows none of them yet.
    const isLast = pcs.length > 0 && pcs.every((pc) => this.#heard?.includes(pc));
    if (isLast) this.#kv.delete(...place);
    else this.#kv.set(...place, this.#heard, now);
    if (isLast) this.#heard = undefined;
    return isLast;
  }
}
