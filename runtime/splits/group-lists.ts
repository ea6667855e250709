import { dropUndefined } from '../../common/columns.ts';
import type { SplitGroup, SplitGroupView } from '../../common/records/split.ts';
import { activeGroupStatuses, workingGroupStatuses } from '../../common/records/split.ts';
import type { ActiveGroup, SplitQuery } from './split-call.ts';
import type { SplitCore } from './split-core.ts';
import { splitLimits } from './split-limits.ts';

const defaultLimit = 50;
const maxLimit = 200;

/** Newest first. A named group is given only when it matches the rest of the query. */
export function listGroups(core: SplitCore, query: SplitQuery): SplitGroupView[] {
  const { groupId, active, limit = defaultLimit, skip, agentId, parentRunId, conversationId } = query;
  const statuses = active ? activeGroupStatuses : undefined;
  const named = groupId ? core.store.getGroup(groupId) : undefined;
  const matches = (group: SplitGroup) =>
    group.agentId === (agentId ?? group.agentId) &&
    group.parentRunId === (parentRunId ?? group.parentRunId) &&
    group.conversationId === (conversationId ?? group.conversationId) &&
    (statuses ?? [group.status]).some((status) => status === group.status);
  if (groupId) return core.views(named && !skip && matches(named) ? [named] : []);
  const filter = { agentId, parentRunId, conversationId, statuses, limit: Math.min(maxLimit, limit), skip };
  return core.views(core.store.listGroups(filter));
}

/** The agent's groups at work, newest first, those of the thread before the others. */
export function activeGroups(
  core: SplitCore,
  agentId: string,
  thread: string,
  limit: number = splitLimits.activeGroupsPerAgent,
): ActiveGroup[] {
  const groups = core.store.listGroups({ agentId, statuses: workingGroupStatuses });
  const own = groups.filter((group) => group.thread === thread);
  return [...own, ...groups.filter((group) => !own.includes(group))]
    .slice(0, limit)
    .map((group) => inNumbers(core, group));
}

function inNumbers(core: SplitCore, group: SplitGroup): ActiveGroup {
  const { id, goal, thread, conversationId, parts } = group;
  const statuses = core.partsOf(group).map(({ status }) => status);
  const count = (...wanted: typeof statuses) => statuses.filter((status) => wanted.includes(status)).length;
  return dropUndefined({
    id,
    goal,
    thread,
    conversationId,
    parts,
    status: group.status === 'pending' ? 'pending' : 'running',
    done: count('done'),
    running: count('running'),
    waiting: count('pending', 'queued'),
    ended: count('failed', 'stopped', 'skipped'),
  });
}
