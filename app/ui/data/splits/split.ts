import type { LiveActivity } from '../../../../common/records/activity.ts';
import type { SplitGroupView, SplitPartStatus } from '../../../../common/records/split.ts';
import { activeGroupStatuses, hasEnded } from '../../../../common/records/split.ts';

export function isSplitGroupActive({ status }: SplitGroupView): boolean {
  return activeGroupStatuses.some((active) => active === status);
}

export function isSplitGroupRunning({ status, splits }: SplitGroupView): boolean {
  return status === 'running' && !splits.every(hasEnded);
}

export function splitCounts({ parts, splits }: SplitGroupView) {
  const count = (...states: SplitPartStatus[]) => splits.filter(({ status }) => states.includes(status)).length;
  return {
    total: Math.max(parts, splits.length),
    done: count('done'),
    running: count('running'),
    waiting: count('pending', 'queued'),
    failed: count('failed'),
    settled: splits.filter(hasEnded).length,
  };
}

export function runOfSplit(runs: readonly LiveActivity[], partId: string): LiveActivity | undefined {
  return runs.find(({ split }) => split?.id === partId);
}

/** The group that a tool's result names; else the first made since the call began. */
export function groupFromText(
  groups: readonly SplitGroupView[],
  since: number,
  text?: string,
): SplitGroupView | undefined {
  const named = text?.match(/"groupId":\s*"([^"]+)"/)?.[1];
  if (named) return groups.find(({ id }) => id === named);
  return groups.find(({ createdAt }) => createdAt >= since) ?? (text === undefined ? undefined : groups.at(-1));
}
