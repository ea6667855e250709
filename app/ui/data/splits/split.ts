import type { LiveActivity } from '../../../../common/records/activity.ts';
import type { SplitGroupView, SplitPartView } from '../../../../common/records/split.ts';

// Work that an agent has split into parts, which run side by side.

export type SplitPart = SplitPartView;
export type SplitGroup = SplitGroupView;

export function isPartSettled({ status }: SplitPart): boolean {
  return status !== 'pending' && status !== 'queued' && status !== 'running';
}

export function isSplitGroupActive({ status }: SplitGroup): boolean {
  return status === 'pending' || status === 'running' || status === 'settled';
}

export function isSplitGroupRunning({ status, splits }: SplitGroup): boolean {
  return status === 'running' && !splits.every(isPartSettled);
}

export function splitCounts({ parts, splits }: SplitGroup) {
  const count = (...states: SplitPart['status'][]) => splits.filter(({ status }) => states.includes(status)).length;
  return {
    total: Math.max(parts, splits.length),
    done: count('done'),
    running: count('running'),
    waiting: count('pending', 'queued'),
    failed: count('failed'),
    settled: splits.filter(isPartSettled).length,
  };
}

export function runOfSplit(runs: readonly LiveActivity[], partId: string): LiveActivity | undefined {
  return runs.find(({ split }) => split?.id === partId);
}

/** By agent id. */
export function splitRunCounts(runs: readonly LiveActivity[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { agentId, split } of runs) if (split) counts.set(agentId, (counts.get(agentId) ?? 0) + 1);
  return counts;
}

/** The group that a tool's result names; else the first made since the call began. */
export function groupFromText(groups: readonly SplitGroup[], since: number, text?: string): SplitGroup | undefined {
  const named = text?.match(/"groupId":\s*"([^"]+)"/)?.[1];
  if (named) return groups.find(({ id }) => id === named);
  return groups.find(({ createdAt }) => createdAt >= since) ?? (text ? groups.at(-1) : undefined);
}
