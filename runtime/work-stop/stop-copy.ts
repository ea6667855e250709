import type { KvStore } from '../storage/kv-store.ts';

/** Where the Stop of all agent work is kept. */
export const stopPlace = ['work', 'stop'] as const;

/** A company that was opened from a backup begins with its work stopped: the one that was saved may go on with the same. */
export function stopCopy(kv: KvStore, at: number): void {
  kv.set(...stopPlace, { at, copy: true }, at);
}
