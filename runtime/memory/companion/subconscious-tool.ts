import { is } from '../../../common/fields/is.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';

export const subconsciousTool = defineTool({
  name: 'subconscious',
  description:
    'Asks my subconscious – a cheap model with my memory and knowledge at hand – anything. Its answer is the output.',
  fields: {
    ask: is.text(4000).schema({ minLength: 1 }),
    context: is.oneOf(['none', 'recent', 'chat']).maybe().about('How much of this chat goes along; default recent.'),
  },
  category: 'think',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  refusedNow: ({ services, runId }) => colleagueView(services, runId)?.why,
  describe: ({ ask }) => reversibleEffect(`Ask the subconscious: ${cutText(ask, 80)}`),
  run({ ask, context }, { services, agent, split, conversationId: ownChatId, taskId, mode, signal }) {
    const conversationId = split ? split.parentConversationId : ownChatId;
    return services.subconscious.ask({ agent, conversationId, taskId, mode, ask, context, signal });
  },
});
