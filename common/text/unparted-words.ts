// Where no blanks stand between words, none is known by where it ends.
import { foldText } from './fold-text.ts';
import { unpartedSign } from './unparted-sign.ts';

const anySign = new RegExp(unpartedSign, 'u');
const beforeNext = new RegExp(String.raw`${unpartedSign}(?=\S)|\S(?=${unpartedSign})`, 'gu');
const words = new RegExp(String.raw`(?:(?=[\p{L}\p{N}])${unpartedSign})+|(?:(?!${unpartedSign})[\p{L}\p{N}])+`, 'gu');

/** The folded words of a text. A run of such signs is one. */
export function foldedWords(text: string): string[] {
  return foldText(text).match(words) ?? [];
}

/** Whether the word may stand anywhere in a text. */
export function isUnparted(word: string): boolean {
  return anySign.test(word);
}

/** Folded as full-text indexes hold it: they find whole words alone, so there each of these signs is one. Done again, it changes nothing. */
export function indexText(text: string): string {
  return foldText(text).replace(beforeNext, '$& ').trim();
}
