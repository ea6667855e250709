import type { KvStore } from '../storage/kv-store.ts';

// The groups that came of a person's request, and whose origin has ended its turn before they had. The turn that takes
// in the last of their results answers the person.
const namespace = 'split-asked';

export function markAsked(kv: KvStore, groupId: string, now: number): void {
  kv.set(namespace, groupId, true, now);
}

export function isAsked(kv: KvStore, groupId: string): boolean {
  return kv.has(namespace, groupId);
}

export function forgetAsked(kv: KvStore, groupId: string): void {
  kv.delete(namespace, groupId);
}
