import { is } from '../../../../common/fields/is.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { threadOfTurn } from '../../../visibility/colleague-turn.ts';
import { normalizeItemRef } from '../context-item.ts';
import { guestsContext } from '../fold/fold-view.ts';
import { maxRestoredItems, restoreContext } from '../fold/restore-context.ts';

export const restoreTool = defineTool({
  name: 'context.restore',
  description: 'Brings condensed or hidden parts of my context back for 3 turns, as the output.',
  fields: {
    ids: is
      .list(is.text(16).schema({ minLength: 2 }), maxRestoredItems)
      .schema({ minItems: 1 })
      .about('From their stamps.'),
    keep: is.boolean.maybe().about('true: for good; false lets a kept one go.'),
    from: is.integer(0).maybe().about('The character to go on at, when an answer was cut.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'theirs',
  needs: {},
  refusedNow: (_, { ids, from }) =>
    from && ids.length > 1 ? 'from says where one text goes on: with it I name one id.' : undefined,
  refusedToGuests: guestsContext,
  describe: ({ ids, keep }) => reversibleEffect(`Restore ${ids.slice(0, 5).join(', ')}${keep ? ' (keep)' : ''}`),
  async run(request, context) {
    const { services, agent } = context;
    const store = services.ledger.store(agent.id, threadOfTurn(services, context));
    const itemIds = request.ids.flatMap((id) => normalizeItemRef(id) ?? []);
    await services.sync.ledger.restore(agent.id, { thread: store.thread, itemIds });
    return restoreContext(services, store, request);
  },
});
