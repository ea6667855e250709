import { tellingGroupStatuses } from '../../common/records/split.ts';
import { guarded } from '../../machine/log/log.ts';
import { wordsOfTurn } from '../turns/input/words-of.ts';
import { fullOrigin } from './full-origin.ts';
import { isUnread } from './origin-wakes.ts';
import { homeOfGroup } from './picked-model.ts';
import { digestOf, markGathered } from './results.ts';
import type { SplitCore } from './split-core.ts';
import { movedResultsText } from './texts/results-text.ts';

/** The agent goes on on a PC that knows nothing of its parts: what they brought back goes there in the words of a wake. */
export function sendResultsAlong(core: SplitCore, agentId: string): void {
  const { store, services } = core;
  const from = services.pcs.nameOf() ?? 'another PC';
  for (const group of store.listGroups({ agentId, statuses: tellingGroupStatuses })) {
    const parts = core.partsOf(group);
    const shown = parts.filter(isUnread);
    if (shown.length === 0) continue;
    const { conversationId, taskId, parentRunId } = group;
    const send = () => {
      const isHome = homeOfGroup(services, group) !== undefined;
      const note = isHome
        ? `Parts of me ended on ${from}, where I worked until I moved. They worked for a model at home alone, so what they brought back stays there: whoever waits for it hears that from me.`
        : movedResultsText(services, { group, parts, shown }, digestOf(core), from);
      const splitIds = shown.map(({ id }) => id);
      markGathered(core, parentRunId, splitIds);
      services.wakes.wake({
        agentId,
        conversationId,
        taskId,
        note,
        reason: 'child',
        coalesceKey: `splits-moved:${group.id}`,
        origin: fullOrigin(services, group),
        wokenBy: wordsOfTurn(services, parentRunId),
      });
    };
    guarded(services.log, 'split results not sent along', () => services.db.tx(send), { groupId: group.id });
  }
}
