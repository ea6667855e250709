import { isPlainObject } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { isOutput, itemTokenEstimate, type WindowItem } from './window-item.ts';

const maxArgumentLength = 300;
const maxDepth = 8;

/** Tells the agent how to get an item back. */
export function compactedMarker(itemId: string, tokens: number): string {
  const was = `${Math.max(0, Math.round(tokens))} tokens`;
  return JSON.stringify({ compacted: itemId, was, restore: 'context.restore' });
}

/** The tokens that an item would take with `condensed` in its output's place. */
export function condensedCost(item: WindowItem, condensed: string): number {
  const output = `${condensed}\n${compactedMarker(item.itemId, itemTokenEstimate(item))}`;
  return itemTokenEstimate({ call: { name: '', args: shortened(item.call?.args), output } });
}

/** A condensed call loses its long arguments too, such as the text of a file that it wrote. */
export function shortenCondensedArgs<Item extends WindowItem>(item: Item): Item {
  if (item.state !== 'condensed' || !isOutput(item) || !item.call) return item;
  return { ...item, call: { ...item.call, args: shortened(item.call.args) } };
}

function shortened(value: unknown, depth = 0): unknown {
  if (typeof value === 'string' && value.length > maxArgumentLength) {
    const start = firstChars(value, maxArgumentLength);
    return `${start}… [${value.length - start.length} characters left out – context.restore returns the call]`;
  }
  if (depth >= maxDepth) return value;
  if (Array.isArray(value)) return value.map((inner) => shortened(inner, depth + 1));
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, shortened(inner, depth + 1)]));
}
