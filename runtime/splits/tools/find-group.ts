import type { SplitGroupView } from '../../../common/records/split.ts';
import { mainThread } from '../../../common/threads.ts';
import type { ToolContext } from '../../tools/tool-context.ts';

type Caller = Pick<ToolContext, 'services' | 'agent' | 'split'>;

const groupsLookedAt = 20;

/** The group that a call means: the one it names, a part's own, or the newest, that of the same thread first. */
export function findGroup(caller: Caller, groupId = caller.split?.groupId): SplitGroupView | undefined {
  const { services, agent } = caller;
  if (groupId) return services.splits.list({ groupId, agentId: agent.id })[0];
  const newest = services.splits.list({ agentId: agent.id, limit: groupsLookedAt });
  return newest.find(({ thread }) => thread === mainThread) ?? newest[0];
}
