import { is } from '../../../common/fields/is.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { mainThread } from '../../../common/threads.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { errorResult } from '../../tools/tool-result.ts';
import { splitLimits } from '../split-limits.ts';
import { stepsText } from '../texts/results-text.ts';
import { findGroup } from './find-group.ts';
import { words } from './part-spec-fields.ts';

export const splitResultsTool = defineTool({
  name: 'agents.split_results',
  description: 'Returns the full results of my split parts, also while they run; long ones in portions.',
  fields: {
    groupId: words(80).maybe().about("Default my newest group, this thread's first; any chat's."),
    idx: is.integer(1, splitLimits.partsPerCall).maybe().about('One part.'),
    offset: is.integer(0).maybe().about('The character to go on from.'),
    steps: is.integer(1, 30).maybe().about('Instead, the last n commands of each working part.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'company',
  needs: {},
  describe({ groupId, idx, steps }) {
    const what = steps ? 'Read the steps of my parts' : 'Read split results';
    return reversibleEffect(`${what}${groupId ? ` of ${groupId}` : ''}${idx ? ` #${idx}` : ''}`);
  },
  run({ groupId, idx, offset, steps }, context) {
    const { services, agent, split, runId } = context;
    if (!steps) {
      const thread = mainThread;
      return services.splits.results(agent.id, { groupId, idx, offset, thread, runId: split ? undefined : runId });
    }
    const group = findGroup(context, groupId);
    if (group) return stepsText(services, group, steps, idx);
    return errorResult(groupId ? `I have no split group ${cutText(groupId, 80)}.` : 'I have no split group yet.');
  },
});
