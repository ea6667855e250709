import type { ListsMerge } from '../merge/merge-lists.ts';

/** How far the thread is that merges. Both sides change it, each only from what it expects. */
export const phases = { begins: 0, works: 1, asks: 2, commits: 3, hasCommitted: 4, givesWay: 5, hasEnded: 6 };

export interface ThreadStart {
  file: string;
  merge: ListsMerge;
  phase: Int32Array;
}

/** Says whether it was in the expected one. */
export function turn(phase: Int32Array, from: keyof typeof phases, to: keyof typeof phases): boolean {
  const isExpected = Atomics.compareExchange(phase, 0, phases[from], phases[to]) === phases[from];
  if (isExpected) Atomics.notify(phase, 0);
  return isExpected;
}
