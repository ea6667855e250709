import { throwBadRequest } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { threadOfTurn } from '../../../visibility/colleague-turn.ts';
import { type ContextItem, currentCost, totalCost } from '../context-item.ts';
import { type FoldView, guestsContext, openFoldView } from '../fold/fold-view.ts';

const maxLines = 60;
const maxChars = 6000;
const maxTitleChars = 80;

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
  refusedToGuests: guestsContext,
  describe: () => reversibleEffect('List my context'),
  async run(page, context) {
    const view = await openFoldView(context.services, context.agent.id, threadOfTurn(context.services, context));
    return typeof view === 'string' ? view : listContext(view, page);
  },
});

function listContext(view: FoldView, { after, minTokens = 0 }: { after?: string; minTokens?: number }): string {
  const items = view.foldable();
  const start = after?.trim() ? view.resolve(after) : undefined;
  // From the beginning, it would be the first page for ever.
  if (typeof start === 'string') throwBadRequest(`after ${after}: ${start}.`);
  const afterOrder = start?.order ?? 0;
  const wanted = items.filter((item) => item.order > afterOrder && currentCost(item) >= minTokens);

  const lines: string[] = [];
  let chars = 0;
  for (const line of wanted.slice(0, maxLines).map(lineOf)) {
    chars += line.length + 1;
    if (chars > maxChars && lines.length > 0) break;
    lines.push(line);
  }
  const next = wanted.length > lines.length ? ` Next page: after ${wanted[lines.length - 1]?.itemId}.` : '';
  const head = `${items.length} older items, about ${totalCost(items)} tokens in my context now (my newest turn and the person's open words are not listed).`;
  return [head + next, ...lines].join('\n');
}

function lineOf(item: ContextItem): string {
  const { itemId, kind, state, tokens, title } = item;
  const sizes = {
    keep: `${tokens}t`,
    hidden: `hidden (was ${tokens}t)`,
    condensed: `condensed ${currentCost(item)}t (was ${tokens}t)`,
  };
  return `${itemId} ${kind} ${sizes[state]} ${cutText(title, maxTitleChars)}`;
}
