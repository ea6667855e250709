import { brief, firstChars } from './cut-text.ts';
import { flattenMarkdownLinks } from './markdown-links.ts';

const invisible =
  /[\u0000-\u0008\u000b-\u001f\u007f-\u009f\u200b-\u200f\u2060-\u2064\ufeff\u202a-\u202e\u2066-\u2069\u{e0000}-\u{e007f}]/gu;

const imageMark = /!(?=\[[^[\]\n]*\]\()/g;

/** Fence markers, spans in double brackets, a model's special tokens, tags, and secret handles. */
const markup = [
  /```[^\n]*\n?/g,
  /\[\[(?:(?!\[\[).)*?\]\]/gs,
  /<\|[^|<>\n]{0,40}\|>/g,
  /<\/?[a-z][^<>]*>/gi,
  /secret:\/\/[^\s"'<>)\]]*/g,
];

/** Of headings, quotes and list items at a line's start, and of bold, struck out and code anywhere. */
const marks = /(^|\n)[ \t]{0,3}(?:#{1,6}|>|[-*+])[ \t]+|\*\*|~~|`+/g;

/** Control, zero-width, direction and tag characters go; tab and line feed stay. */
export function dropInvisibleChars(text: string): string {
  return text.replace(invisible, '');
}

/** The words of a text without its markup. */
export function plainMarkup(text: string): string {
  return markup.reduce((rest, pattern) => rest.replace(pattern, ''), flattenMarkdownLinks(text.replace(imageMark, '')));
}

/** Words that somebody else wrote, as a part of one line of ours. Empty for anything that is no text. */
export function plainSnippet(text: unknown, max: number): string {
  if (typeof text !== 'string') return '';
  // Longer than any use of it, so that a huge text costs no more than a long one.
  const start = firstChars(text, 20 * max + 1000);
  return brief(plainMarkup(dropInvisibleChars(start)).replace(marks, '$1'), max);
}
