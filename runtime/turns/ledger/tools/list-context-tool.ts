import { is } from '../../../../common/fields/is.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { threadOfTurn } from '../../../visibility/colleague-turn.ts';
import { openFoldView } from '../fold/fold-view.ts';
import { listContext } from '../fold/list-context.ts';

export const listContextTool = defineTool({
  name: 'context.list',
  description:
    'My older context items, oldest first: id, kind, tokens, condensed or hidden, first words – what context.fold and context.restore take.',
  fields: {
    after: is.text(16).maybe().about('The last id of the page before.'),
    minTokens: is.integer(0).maybe().about('Only items that take at least this many tokens now.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  describe: () => reversibleEffect('List my context'),
  async run(page, context) {
    const view = await openFoldView(context.services, context.agent.id, threadOfTurn(context.services, context));
    return typeof view === 'string' ? view : listContext(view, page);
  },
});
