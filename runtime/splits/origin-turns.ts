import { humanId } from '../../common/ids.ts';
import type { SplitGroup } from '../../common/records/split.ts';
import { guarded } from '../../machine/log/log.ts';
import { wakeForUnread } from './origin-wakes.ts';
import type { PartRunner } from './parts/part-runner.ts';
import { stopParts } from './parts/stop-parts.ts';
import { parentSessionAt } from './seeding/parent-session.ts';
import type { SplitCore } from './split-core.ts';

export type OriginEnd = 'done' | 'stopped' | 'failed';

/** What becomes of a turn's groups when it ends. */
export function endOriginTurn(core: SplitCore, runner: PartRunner, runId: string, how: OriginEnd): void {
  const { store, waits } = core;
  const awaited = waits.end(runId, 'stopped');
  if (how === 'stopped') {
    const reason = 'Stopped: the person stopped the turn that waited for it.';
    const groupIds = new Set(awaited.flatMap((id) => store.getSplit(id)?.groupId ?? []));
    for (const groupId of groupIds) stopParts(core, runner, { groupId }, humanId, reason);
  }
  // What was awaited wakes the origin by the call's own end.
  if (how === 'failed') for (const group of store.listGroups({ parentRunId: runId })) wakeForUnread(core, group);
  for (const group of store.listGroups({ parentRunId: runId, statuses: ['pending'] })) {
    if (how !== 'stopped') startGroup(core, runner, group);
    else
      stopParts(core, runner, { groupId: group.id }, humanId, 'Not started: the person stopped the turn that split.');
  }
}

export function startGroup(core: SplitCore, runner: PartRunner, group: SplitGroup): void {
  const { services, store, now } = core;
  const origin = services.runs.get(group.parentRunId);
  const live = services.turns.activity().find(({ runId }) => runId === group.parentRunId);
  const find = () => parentSessionAt(services, group, origin, live);
  const parentSession = guarded(services.log, "the origin's session was not found", find, { groupId: group.id });
  store.updateGroup(group.id, { status: 'running', startedAt: now, parentSession });
  runner.groupChanged(group.id);
}
