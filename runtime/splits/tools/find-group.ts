import type { SplitGroupView } from '../../../common/records/split.ts';
import { mainThread } from '../../../common/threads.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { isOpenNow } from '../is-open-now.ts';

type Caller = Pick<ToolContext, 'services' | 'agent' | 'split'>;

const groupsLookedAt = 20;

/** The group that a call means: the one it names, a part's own, or the newest, that of the same thread first. */
export function findGroup(caller: Caller, groupId = caller.split?.groupId): SplitGroupView | undefined {
  const { services, agent } = caller;
  const open = services.splits
    .list({ groupId, agentId: agent.id, limit: groupsLookedAt })
    .filter((group) => isOpenNow(services, group));
  if (groupId) return open[0];
  return open.find(({ thread }) => thread === mainThread) ?? open[0];
}
