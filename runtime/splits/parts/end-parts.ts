import { humanId } from '../../../common/ids.ts';
import type { SplitGroup } from '../../../common/records/split.ts';
import { activeGroupStatuses } from '../../../common/records/split.ts';
import type { SplitCore } from '../split-core.ts';
import type { PartRunner } from './part-runner.ts';
import { endGroup, stopParts } from './stop-parts.ts';

export type PartsPlace = Pick<Partial<SplitGroup>, 'agentId' | 'conversationId'>;

/** With results that wait, since nobody is left to take them in. What was split for a task goes on without the chat. */
export function endParts(core: SplitCore, runner: PartRunner, place: PartsPlace, why: string): void {
  const groups = core.store.listGroups({ ...place, statuses: activeGroupStatuses });
  const ended = groups.filter(({ taskId }) => !place.conversationId || !taskId);
  for (const group of ended) {
    stopParts(core, runner, { groupId: group.id }, humanId, why);
    if (core.store.getGroup(group.id)?.status === 'settled') endGroup(core, group);
  }
  core.emit(ended.map(({ id }) => id));
}
