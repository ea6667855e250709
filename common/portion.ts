// What is cut on its way to a person or an agent says how much is left and where the rest is. What only labels a thing is cut
// by `cutText` and `firstChars`.
import { firstChars, lastChars } from './text/cut-text.ts';

const mostGivenUp = 200;

/** Says of the rest how much it is and how its reader gets it: from the place `next` on. */
export type RestText = (left: number, next: number) => string;

/** As much of a text as fits, from the place `from` on, and a line about the rest. */
export function textPortion(text: string, max: number, rest: RestText, from = 0): string {
  const wanted = from > 0 ? text.slice(from) : text;
  if (wanted.length <= max) return wanted;
  const kept = wholeWords(firstChars(wanted, max));
  return `${kept}\n[… ${rest(wanted.length - kept.length, from + kept.length)}]`;
}

/** Half a number would be read as another one. */
function wholeWords(text: string): string {
  const end = text.slice(-mostGivenUp);
  const at = end.includes('\n') ? end.lastIndexOf('\n') : end.lastIndexOf(' ');
  return at < 0 ? text : text.slice(0, text.length - end.length + at + 1);
}

declare const masked: unique symbol;

/** A text without its secrets, as `maskText` gives it. */
export type MaskedText = string & { readonly [masked]: true };

/**
 * The same for a reader who goes on by the argument `offset` of the call that it made. It may name any place, so the text was
 * masked whole: a secret could otherwise be read by halves.
 */
export function textFrom(text: MaskedText, offset: number, max: number): string {
  // Nothing at all would read as an empty page or letter.
  if (offset > 0 && offset >= text.length) return `[There are only ${text.length} characters.]`;
  return textPortion(text, max, (left, next) => `${left} characters are left; I go on with offset ${next}`, offset);
}

/** The start and the end of a text, which say the most, and between them a line about the rest. */
export function endsPortion(text: string, [start, end]: readonly [number, number], rest: RestText): string {
  if (text.length <= start + end) return text;
  const [head, tail] = [firstChars(text, start), lastChars(text, end)];
  const note = `[… ${rest(text.length - head.length - tail.length, head.length)}]`;
  return [head, note, tail].filter(Boolean).join('\n');
}

/** The first of a list that is too long for its place; `rest` then stands beside them. */
export interface ListPortion<Item> {
  items: Item[];
  rest?: string;
}

export function listPortion<Item>(items: readonly Item[], max: number, rest: RestText): ListPortion<Item> {
  if (items.length <= max) return { items: [...items] };
  return { items: items.slice(0, max), rest: rest(items.length - max, max) };
}
