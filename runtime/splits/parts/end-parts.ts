import { humanId } from '../../../common/ids.ts';
import type { SplitGroup } from '../../../common/records/split.ts';
import { activeGroupStatuses, workingGroupStatuses } from '../../../common/records/split.ts';
import { pausedNote, wakeOrigin } from '../origin-wakes.ts';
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

/** Once their agent works again it hears of it, or whoever resumes it would wait in vain for what it had begun. */
export function pauseParts(core: SplitCore, runner: PartRunner, agentId: string, why: string): void {
  const groups = core.store.listGroups({ agentId, statuses: workingGroupStatuses });
  stopParts(core, runner, { agentId }, humanId, why);
  for (const group of groups) {
    const parts = core.partsOf(group);
    // A call that waits for them says it by itself.
    if (!parts.some(({ id }) => core.waits.waitingFor(id))) wakeOrigin(core, group, pausedNote(group, parts));
  }
}
