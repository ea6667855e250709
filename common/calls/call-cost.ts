import type { CallRecord } from '../records/call.ts';

/** All that was booked for the call's voices, on whichever PC; nothing when they were free. */
export function callCostUsd({ byPc = [], summary }: Pick<CallRecord, 'byPc' | 'summary'>): number | undefined {
  const costs = byPc.flatMap(({ costUsd }) => costUsd ?? []);
  return costs.length > 0 ? costs.reduce((sum, cost) => sum + cost, 0) : summary?.costUsd;
}
