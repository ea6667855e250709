// Where no blanks stand between words, none is known by where it ends.
import { foldText } from './fold-text.ts';
import { unpartedSign } from './unparted-sign.ts';

const anySign = new RegExp(unpartedSign, 'u');
const beforeNext = new RegExp(String.raw`${unpartedSign}(?=\S)|\S(?=${unpartedSign})`, 'gu');
const run = String.raw`(?:(?=[\p{L}\p{N}])${unpartedSign})+`;
const runs = new RegExp(run, 'gu');
const words = new RegExp(String.raw`${run}|(?:(?!${unpartedSign})[\p{L}\p{N}])+`, 'gu');

/** The folded words of a text. A run of such signs is one. */
export function foldedWords(text: string): string[] {
  return foldText(text).match(words) ?? [];
}

/** Whether the word may stand anywhere in a text. */
export function isUnparted(word: string): boolean {
  return anySign.test(word);
}

/**
 * Folded as full-text indexes hold it: they find whole words alone, so there each of these signs is one. Done again, it changes nothing.
 * Indexes keep what it gave: a change here raises `fold` in `renew-indexes.ts`.
 */
export function indexText(text: string): string {
  return foldText(text).replace(beforeNext, '$& ').trim();
}

/** With each two signs side by side as a word, since most words there have two: "会议记录" is "会议 议记 记录". */
export function pairSigns(text: string): string {
  if (!isUnparted(text)) return text;
  return text.replace(runs, (run) => {
    const signs = [...run];
    const pairs = signs.slice(1).map((sign, before) => signs[before] + sign);
    return ` ${pairs.join(' ') || run} `;
  });
}

/** Whether a word tells as much as one of so many letters. */
export function tellsLike(letters: number, word: string): boolean {
  return word.length >= letters || isUnparted(word);
}
