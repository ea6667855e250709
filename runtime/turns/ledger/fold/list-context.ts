import { cutText } from '../../../../common/text/cut-text.ts';
import { type ContextItem, currentCost, totalCost } from '../context-item.ts';
import type { FoldView } from './fold-view.ts';

const maxLines = 60;
const maxChars = 6000;
const maxTitleChars = 80;

export function listContext(view: FoldView, { after, minTokens = 0 }: { after?: string; minTokens?: number }): string {
  const items = view.foldable();
  const start = view.resolve(after ?? '');
  const afterOrder = typeof start === 'string' ? 0 : start.order;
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
