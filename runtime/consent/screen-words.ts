// What the words on a screen say of a step, where no page tells of forms: in a window or on a phone.

import { messageFieldWords } from '../../common/browser/message-field-words.ts';
import { priceRules } from '../../common/browser/price-words.ts';
import { firstChars, oneLine } from '../../common/text/cut-text.ts';
import { normalizeLabel, terms } from './label-words.ts';
import type { ScreenElement } from './screen-page.ts';

/** Words of a chat or a note, as against a name or a number. */
const shortText = 24;
const mostAround = 4000;
const mostRows = 40;
const rowHeight = 24;
const price = new RegExp(priceRules.price, 'iu');

/** What fields for a payment are called. */
export const cardField = /(?:card|karten?)[ _-]?(?:number|nummer|nr|no)(?!\p{L})|(?<!\p{L})(?:cvc|cvv|iban)(?!\p{L})/iu;

/** Whether a field holds words for somebody, or is meant for them. */
export function isWrittenText(fieldName: string, value: string): boolean {
  const label = normalizeLabel(`${fieldName} ${value.length < shortText ? value : ''}`);
  const isText = value.length >= shortText || /\s\S+\s/.test(value) || value.includes('\n');
  return isText || messageFieldWords.test(label) || terms.postField.test(label);
}

/** Words to somebody, as against a name, an address or an account: nothing tells how many lines a field takes. */
export function isComposed({ name, value = '', typed = '' }: Pick<ScreenElement, 'name' | 'value' | 'typed'>): boolean {
  const label = normalizeLabel(name);
  const isSentence = /(?:\p{L}+[,;]?\s+){3}\p{L}|\p{L}[.!?]+\s*$/u.test(value + typed);
  return isSentence || value.includes('\n') || messageFieldWords.test(label) || terms.postField.test(label);
}

/** The rows in which a price stands, as a person reads them. */
export function pricedRows(texts: readonly Pick<ScreenElement, 'name' | 'top' | 'bottom'>[]): string[] {
  const rows = new Map<number, string[]>();
  for (const { name, top, bottom } of texts) {
    if (top === undefined || bottom === undefined) continue;
    const middle = (top + bottom) / 2;
    const row = [...rows.keys()].find((one) => Math.abs(one - middle) < rowHeight) ?? middle;
    rows.set(row, [...(rows.get(row) ?? []), name]);
  }
  const lines = [...rows].sort(([one], [other]) => one - other).map(([, words]) => joined(words));
  return lines.filter((line) => price.test(line)).slice(0, mostRows);
}

export function wordsAround(texts: readonly (string | undefined)[]): string {
  return firstChars(joined(texts), mostAround);
}

export function joined(texts: readonly (string | undefined)[]): string {
  return oneLine(texts.filter(Boolean).join(' '));
}
