// What is cut on its way to a person or an agent says how much is left and where the rest is. What only labels a thing is cut
// by `cutText` and `firstChars`.
import { firstChars } from './text/cut-text.ts';

/** Says of the rest how much it is and how its reader gets it. */
export type RestText = (left: number) => string;

/** The beginning of a text that is too long for its place, and a line about the rest. */
export function textPortion(text: string, max: number, rest: RestText): string {
  if (text.length <= max) return text;
  const kept = firstChars(text, max);
  return `${kept}\n[… ${rest(text.length - kept.length)}]`;
}

/** The first of a list that is too long for its place; `rest` then stands beside them. */
export interface ListPortion<Item> {
  items: Item[];
  rest?: string;
}

export function listPortion<Item>(items: readonly Item[], max: number, rest: RestText): ListPortion<Item> {
  if (items.length <= max) return { items: [...items] };
  return { items: items.slice(0, max), rest: rest(items.length - max) };
}
