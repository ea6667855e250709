import { humanId } from '../../../common/ids.ts';
import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import { hasEnded, isAtWork, workingGroupStatuses } from '../../../common/records/split.ts';
import { guarded } from '../../../machine/log/log.ts';
import { memberDisplayName } from '../../visibility/member-names.ts';
import { unmarkGroup } from '../group-marks.ts';
import { cancelOriginWake } from '../origin-wakes.ts';
import type { SplitTarget } from '../split-call.ts';
import type { SplitCore } from '../split-core.ts';
import type { PartRunner } from './part-runner.ts';

/**
 * Stops live parts, as the person or as an agent. What an agent stops of its own still settles, so that its results
 * come back; a group that others stop is over, and one that has not started as soon as no part is left. Gives the
 * number of parts stopped.
 */
export function stopParts(core: SplitCore, runner: PartRunner, target: SplitTarget, by: string, why?: string): number {
  const splitId = 'splitId' in target ? target.splitId : undefined;
  let stopped = 0;
  for (const group of groupsOf(core, target).filter(isAtWork)) {
    const reason = why ?? `Stopped by ${stopper(core, group, by)}.`;
    const live = core
      .partsOf(group)
      .filter((part) => !hasEnded(part) && (!splitId || part.id === splitId) && !runner.folders.isClosing(part.id));
    // First: a disk that is full must not keep them running. Their turns end some seconds later.
    for (const part of live) stopLane(core, part, by);
    // All at once, or a crash in between would have the app go on with half of what was stopped.
    core.services.db.tx(() => {
      for (const { id } of live) core.store.updateSplit(id, { status: 'stopped', endedAt: core.now, error: reason });
      const isOver =
        group.status === 'pending' ? core.partsOf(group).every(hasEnded) : !splitId && by !== group.agentId;
      if (isOver) endGroup(core, group);
    });
    for (const part of live) if (part.status !== 'running') letGo(core, runner, part);
    runner.groupChanged(group.id);
    stopped += live.length;
  }
  if (stopped > 0) core.services.log.info('splits stopped', { count: stopped, by: by === humanId ? 'person' : by });
  return stopped;
}

/** The group's results reach nobody any more. */
export function endGroup(core: SplitCore, group: SplitGroup): void {
  core.store.updateGroup(group.id, { status: 'stopped', endedAt: group.endedAt ?? core.now });
  cancelOriginWake(core, group);
  unmarkGroup(core.services.kv, 'asked', group.id);
}

function stopLane({ services: { turns, log } }: SplitCore, { id, status }: SplitPart, by: string): void {
  const stop = () => turns.stopSplit(id, by);
  if (status === 'running') guarded(log, 'split lane not stopped', stop, { splitId: id });
}

/** For a part without a turn, whose end would do the same. */
function letGo(core: SplitCore, runner: PartRunner, part: SplitPart): void {
  if (part.worktree) runner.closeFolder(part);
  core.release(part);
}

function groupsOf({ store }: SplitCore, target: SplitTarget): SplitGroup[] {
  if ('splitId' in target) return [store.getGroup(store.getSplit(target.splitId)?.groupId ?? '') ?? []].flat();
  if ('groupId' in target) return [store.getGroup(target.groupId) ?? []].flat();
  return store.listGroups({ ...target, statuses: workingGroupStatuses });
}

function stopper({ services }: SplitCore, { agentId }: SplitGroup, by: string): string {
  if (by === agentId) return 'its agent';
  return by === humanId ? 'the person' : memberDisplayName(services, by);
}
