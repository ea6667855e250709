import type { PartRunEnd } from '../../../common/records/split-facts.ts';
import type { KvStore } from '../../storage/kv-store.ts';

// How a part ended whose work is still being committed. A large repository takes its time, and the part counts as running for as
// long: after a crash it would begin again, though it was stopped or had failed for good.
const namespace = 'split-ends';

export type PartEnd = Pick<PartRunEnd, 'status' | 'error'>;

export function noteEnd(kv: KvStore, splitId: string, end: PartEnd, now: number): void {
  kv.set(namespace, splitId, end, now);
}

export function notedEnd(kv: KvStore, splitId: string): PartEnd | undefined {
  return kv.get<PartEnd>(namespace, splitId);
}

export function forgetEnd(kv: KvStore, splitId: string): void {
  kv.delete(namespace, splitId);
}
