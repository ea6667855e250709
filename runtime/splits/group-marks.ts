import type { KvStore } from '../storage/kv-store.ts';

const marks = {
  /**
   * It came of a person's request, and its origin has ended its turn before the group had. The turn that takes in the last of the
   * results answers the person, and forgets this.
   */
  asked: 'split-asked',
  /** The person lets any model go on with it, in place of the one that they had picked. It may read the results for good. */
  free: 'split-free',
} as const;

type GroupMark = keyof typeof marks;

export function markGroup(kv: KvStore, mark: GroupMark, groupId: string, now: number): void {
  kv.set(marks[mark], groupId, true, now);
}

export function isMarked(kv: KvStore, mark: GroupMark, groupId: string): boolean {
  return kv.has(marks[mark], groupId);
}

export function unmarkGroup(kv: KvStore, mark: GroupMark, groupId: string): void {
  kv.delete(marks[mark], groupId);
}
