import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';
import { flattenMarkdownLinks } from '../../../../common/text/markdown-links.ts';
import { markdownRuler } from '../../../../common/text/markdown-ruler.ts';

const maxRead = 4000;
const restNote = ' … There is more in the chat.';
const leastSentence = 15;
const leastClause = 8;

const codeBlock = /```[\s\S]*?(?:```|$)/g;
const image = /!\[[^[\]]*\]\([^()]*\)/g;
const listMark = /^[ \t]*[-+•*][ \t]+/gm;
const taskBox = /^[ \t]*\[[ x]\][ \t]+/gim;
const marks = /[`*_#>|~]+/g;
/** A line without an end of its own, before another one. */
const openLineEnd = /([^\s.!?:;,])[ \t]*\n\s*(?=\S)/g;

const sentenceEnd = /[.!?…]["'”’)\]]*(?=\s|$)|\n/g;
const abbreviation =
  /(?:^|\s)(?:[\p{L}\p{N}]|\S*\.\S*|ca|bzw|usw|etc|vgl|ggf|evtl|inkl|zzgl|bspw|Nr|Dr|Prof|Hr|Fr|St|Str|Tel|Mio|Mrd|Mr|Mrs|Ms|Jr|vs|approx)\.$/iu;
const sentenceGoesOn = /^["'”’)\]]*\s+\p{Ll}/u;

/** What of a message is read aloud. Whoever listens hears where it goes on. */
export function speakableText(body: string): string {
  return readablePart(speakableWords(body));
}

/** The same cut for a text that is still being written, so that what was read of it stays its beginning. */
export function readablePart(words: string): string {
  const start = firstChars(words, maxRead - restNote.length);
  return start === words ? words : start + restNote;
}

export function speakableWords(body: string): string {
  const words = flattenMarkdownLinks(body.replace(codeBlock, ' ').replace(image, ' '))
    .replace(markdownRuler, '')
    .replace(listMark, '')
    .replace(taskBox, '')
    .replace(marks, ' ')
    .replace(openLineEnd, '$1. ');
  return oneLine(words);
}

/** Of a text that is still being written, the whole sentences. While there is none, its first clause. */
export function speakablePrefix(text: string): string {
  let end = 0;
  for (const { index, 0: mark } of text.matchAll(sentenceEnd)) {
    const after = index + mark.length;
    if (after - end >= leastSentence && !(mark === '.' && isInsideSentence(text, after))) end = after;
  }
  return text.slice(0, end || firstClause(text)).trim();
}

function isInsideSentence(text: string, afterPeriod: number): boolean {
  const before = text.slice(Math.max(0, afterPeriod - 41), afterPeriod);
  return abbreviation.test(before) || sentenceGoesOn.test(text.slice(afterPeriod, afterPeriod + 40));
}

function firstClause(text: string): number {
  for (const { index } of text.matchAll(/,(?=\s|$)/g)) {
    const after = index + 1;
    if (after < leastClause) continue;
    // "1," may become "1,500".
    return after === text.length && /\d,$/.test(text) ? 0 : after;
  }
  return 0;
}
