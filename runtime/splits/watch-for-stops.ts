import { humanId } from '../../common/ids.ts';
import type { SplitGroup } from '../../common/records/split.ts';
import { livePartStatuses } from '../../common/records/split.ts';
import { guarded } from '../../machine/log/log.ts';
import type { PartRunner } from './parts/part-runner.ts';
import { endGroup, stopParts } from './parts/stop-parts.ts';
import type { SplitCore } from './split-core.ts';

type Scope = Pick<Partial<SplitGroup>, 'agentId' | 'conversationId'>;

/** Parts stop with all agent work, with their agent, and with the chat that they were split in. */
export function watchForStops(core: SplitCore, runner: PartRunner): void {
  const { bus, log } = core.services;
  const stop = (scope: Scope, reason: string) => {
    const hasLive = core.store.listSplits({ agentId: scope.agentId, statuses: livePartStatuses }).length > 0;
    guarded(log, 'splits not stopped', () => hasLive && stopParts(core, runner, scope, humanId, reason), { ...scope });
  };
  const endSettled = (scope: Scope) =>
    guarded(log, 'settled splits not ended', () => {
      const groups = core.store.listGroups({ ...scope, statuses: ['settled'] });
      for (const group of groups) endGroup(core, group);
      core.emit(groups.map(({ id }) => id));
    });

  bus.on('work.state', ({ stopped }) => {
    if (stopped) stop({}, 'Stopped: the person stopped all agent work.');
  });
  bus.on('agent.upserted', ({ id: agentId, name, archivedAt, status }) => {
    if (archivedAt !== undefined) {
      stop({ agentId }, `Stopped: ${name} was archived.`);
      endSettled({ agentId });
    } else if (status === 'paused') stop({ agentId }, `Stopped: ${name} was paused.`);
  });
  bus.on('conversation.removed', ({ id: conversationId }) => {
    stop({ conversationId }, 'Stopped: the chat it was split in was deleted.');
    endSettled({ conversationId });
  });
}
