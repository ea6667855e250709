import { humanId } from '../../common/ids.ts';
import type { SplitPart } from '../../common/records/split.ts';
import { hasEnded } from '../../common/records/split.ts';
import { splitIdOf } from '../../common/threads.ts';
import { guardedAsync } from '../../machine/log/log.ts';
import { openThreadsOfParts } from '../turns/sessions/close-thread.ts';
import { startGroup } from './origin-turns.ts';
import { hasOriginWake, wakeForUnread } from './origin-wakes.ts';
import { isCutAgainAndAgain } from './parts/may-run-again.ts';
import type { PartRunner } from './parts/part-runner.ts';
import { cutByCrash } from './parts/part-texts.ts';
import { stopParts } from './parts/stop-parts.ts';
import type { SplitCore } from './split-core.ts';

const cutTooOften = 'The app stopped while this part ran, too many times; it does not run again.';

/** Before any turn: puts right what an earlier process left half done. `stoppedRunIds`: of its runs, those that don't go on. */
export function reconcileSplits(
  core: SplitCore,
  runner: PartRunner,
  cutRunIds: readonly string[],
  stoppedRunIds: readonly string[],
): void {
  const { services, store } = core;
  const counts = { requeued: 0, finished: 0, failed: 0, started: 0, stopped: 0 };
  for (const part of store.listSplits({ statuses: ['running'] })) counts[resume(core, runner, part, stoppedRunIds)]++;
  for (const group of store.listGroups({ statuses: ['pending', 'running', 'settled'] })) {
    if (group.status === 'pending' && services.runs.get(group.parentRunId)) {
      startGroup(core, runner, group);
      counts.started++;
    } else if (group.status === 'pending') {
      const reason = 'Not started: the turn that split is gone.';
      counts.stopped += stopParts(core, runner, { groupId: group.id }, humanId, reason);
    } else {
      runner.groupChanged(group.id);
      // A call that waited for its parts has kept them from waking their origin, and is gone. Other results without a
      // wake are those of a turn that the person stopped.
      if (cutRunIds.includes(group.parentRunId) && !hasOriginWake(core, group)) wakeForUnread(core, group);
    }
  }
  for (const { agentId, thread } of openThreadsOfParts(services.db)) {
    const part = store.getSplit(splitIdOf(thread));
    if (!part || hasEnded(part)) core.release({ agentId, id: splitIdOf(thread) });
  }
  if (Object.values(counts).some((count) => count > 0)) services.log.info('splits reconciled', counts);
  const sweep = () => core.worktrees.sweep(services);
  void guardedAsync(services.log, 'split worktrees not swept', sweep);
}

function resume(
  core: SplitCore,
  runner: PartRunner,
  part: SplitPart,
  stoppedRunIds: readonly string[],
): 'requeued' | 'finished' | 'failed' | 'stopped' {
  const runs = core.services.runs.listBySplit([part.id]).get(part.id) ?? [];
  const last = runs.at(-1);
  if (last && stoppedRunIds.includes(last.id)) {
    runner.end(part, { status: 'stopped' });
    return 'stopped';
  }
  if (last?.status === 'done') {
    runner.end(part, { status: 'done' });
    return 'finished';
  }
  if (isCutAgainAndAgain(runs)) {
    runner.end(part, { status: 'failed', error: cutTooOften });
    return 'failed';
  }
  core.store.updateSplit(part.id, { status: 'queued', attempts: Math.max(0, part.attempts - 1), error: cutByCrash });
  return 'requeued';
}
