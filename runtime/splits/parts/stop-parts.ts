import { humanId } from '../../../common/ids.ts';
import type { SplitGroup, SplitPart } from '../../../common/records/split.ts';
import { hasEnded, isAtWork, workingGroupStatuses } from '../../../common/records/split.ts';
import { guarded } from '../../storage/log/log.ts';
import { forgetAsked } from '../asked-groups.ts';
import { cancelOriginWake } from '../origin-wakes.ts';
import type { SplitTarget } from '../split-call.ts';
import type { SplitCore } from '../split-core.ts';
import type { PartRunner } from './part-runner.ts';

/**
 * Stops live parts, as the person or as an agent. What an agent stops of its own still settles, so that its results
 * come back; a group that others stop is over. Gives the number of parts stopped.
 */
export function stopParts(core: SplitCore, runner: PartRunner, target: SplitTarget, by: string, why?: string): number {
  const groups = groupsOf(core, target).filter(isAtWork);
  const splitId = 'splitId' in target ? target.splitId : undefined;
  let stopped = 0;
  for (const group of groups) {
    const reason = why ?? `Stopped by ${by === group.agentId ? 'its agent' : nameOf(core, by)}.`;
    const parts = core.partsOf(group).filter(({ id }) => !splitId || id === splitId);
    stopped += stopEach(core, runner, parts, reason);
    const isOver =
      group.status === 'pending' ? !splitId || core.partsOf(group).every(hasEnded) : !splitId && by !== group.agentId;
    if (isOver) endGroup(core, group);
    runner.groupChanged(group.id);
  }
  if (stopped > 0) core.services.log.info('splits stopped', { count: stopped, by: by === humanId ? 'person' : by });
  return stopped;
}

/** For a group that has not started. */
export function stopPendingGroup(core: SplitCore, runner: PartRunner, group: SplitGroup, reason: string): number {
  const stopped = stopEach(core, runner, core.partsOf(group), reason);
  endGroup(core, group);
  core.emit([group.id]);
  return stopped;
}

/** The group's results reach nobody any more. */
export function endGroup(core: SplitCore, group: SplitGroup): void {
  core.store.updateGroup(group.id, { status: 'stopped', endedAt: group.endedAt ?? core.now });
  cancelOriginWake(core, group);
  forgetAsked(core.services.kv, group.id);
}

function stopEach(core: SplitCore, runner: PartRunner, parts: readonly SplitPart[], reason: string): number {
  const live = parts.filter((part) => !hasEnded(part) && !runner.folders.isClosing(part.id));
  for (const part of live) stopPart(core, runner, part, reason);
  return live.length;
}

/** The record says so at once; the turn of a running part ends some seconds later. */
function stopPart(core: SplitCore, runner: PartRunner, part: SplitPart, reason: string): void {
  const { services, store, now } = core;
  store.updateSplit(part.id, { status: 'stopped', endedAt: now, error: reason });
  if (part.status === 'running') {
    const stop = () => services.dispatcher.stopSplit(part.id);
    guarded(services.log, 'split lane not stopped', stop, { splitId: part.id });
    return;
  }
  if (part.worktree) runner.closeFolder(part);
  core.release(part);
}

function groupsOf({ store }: SplitCore, target: SplitTarget): SplitGroup[] {
  if ('splitId' in target) return [store.getGroup(store.getSplit(target.splitId)?.groupId ?? '') ?? []].flat();
  if ('groupId' in target) return [store.getGroup(target.groupId) ?? []].flat();
  return store.listGroups({ ...target, statuses: workingGroupStatuses });
}

function nameOf({ services: { org } }: SplitCore, by: string): string {
  return by === humanId ? 'the person' : (org.get(by)?.name ?? 'This agent');
}
