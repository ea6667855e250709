import type { Meant } from '../../../common/named.ts';
import { hasEnded, type SplitGroupView } from '../../../common/records/split.ts';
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

/**
 * The group whose parts a call talks to. Each group numbers its parts from 1: a word, or a stop, that is meant for one must not
 * reach another. `idx`: of the part; absent for all.
 */
export function groupToTell(caller: Caller, groupId: string | undefined, idx?: number): Meant<SplitGroupView> {
  const { services, agent, split } = caller;
  const isMeant = (group: SplitGroupView) =>
    isOpenNow(services, group) && group.splits.some((part) => part.idx === (idx ?? part.idx) && !hasEnded(part));
  const atWork = groupId || split ? [] : services.splits.list({ agentId: agent.id, active: true }).filter(isMeant);
  const [first, second, ...others] = atWork;
  if (first && second) return { is: 'several', things: [first, second, ...others] };
  const group = first ?? findGroup(caller, groupId);
  return group ? { is: 'one', thing: group } : { is: 'none' };
}
