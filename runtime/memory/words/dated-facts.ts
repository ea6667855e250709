// A note that grows, such as one about a person: facts below each other, and before those that came later stands when they
// were said: "2026-03-02 10:05, chat:1.1.5: She lives in Graz."
import { foldForMatch } from '../../../common/text/keywords.ts';
import { unpartedSign } from '../../../common/text/unparted-sign.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';

/** Not after a short word, a day's number or a title, and not inside "z.B.". */
const sentenceEnd =
  /[\r\n]+|(?<=[.!?])(?<!(?:^|[\s(])(?:\p{L}{1,3}|\d{1,2}|Prof|Dipl|geb|inkl)\.)(?<!\.\p{L}\.)[ \t]+/u;
const day = String.raw`\d{4}-\d\d-\d\d(?: \d\d:\d\d)?`;
const stamp = new RegExp(`^${day}, (?:said by [^·\\n]+· )?\\S+:(?: |$)`);
/** As `newestFactsFirst` shows it. */
const shownStamp = new RegExp(`^${day}(?:, [^:\\n]+)?:(?: |$)`);
/** In a script with blanks, where a word may go on. */
const letter = String.raw`(?:(?!${unpartedSign})[\p{L}\p{N}])`;
/** "950" is no part of "1.950" and "950.50". */
const wordStart = String.raw`(?<!${letter}|\d[.,:/-](?=\d))`;
const wordEnd = String.raw`(?!${letter}|\p{M}|(?<=\d)[.,:/-]\d)`;
/** No note is that long, and an expression has its bounds. */
const mostQuoted = 1000;
const dayOf = new RegExp(`^${day}`);
const nextFacts = new RegExp(`(?<!\\n)\\n{2,}(?=${day}, )`);

interface NewFacts {
  text: string;
  /** When they were said, and where: "2026-03-02 10:05, chat:1.1.5". */
  stamp: string;
  /** What the note says and they put right, word for word. */
  instead: string;
}

export function splitSentences(text: string): string[] {
  return text
    .split(sentenceEnd)
    .map((sentence) => sentence.trim())
    .filter(Boolean);
}

function sentenceKey(sentence: string): string {
  return withoutEnd(foldForMatch(sentence.replace(/^[-*•]\s+/, '').replace(stamp, '')), /[.!?;,]/);
}

/** The sentences of a text that the older one does not have. */
export function newSentences(old: string, text: string): string[] {
  const present = new Set(['', ...splitSentences(old).map(sentenceKey)]);
  return splitSentences(text).filter((sentence) => {
    const key = sentenceKey(sentence);
    return !present.has(key) && present.add(key);
  });
}

/** The note with what it lacks of the new words, and without what they put right. Nothing when it lacks nothing. */
export function withFacts(old: string, { text, stamp: from, instead }: NewFacts): string | undefined {
  const fresh = wordsLacking(old, text);
  return fresh ? [withoutFact(old, instead), `${from}: ${fresh}`].filter(Boolean).join('\n\n') : undefined;
}

/**
 * The text without what stands in the older one. Where a sentence ends in the middle of a line is a guess ("Ringstr. 12"), so
 * only a whole line of one of the two leaves anything out.
 */
export function wordsLacking(old: string, text: string): string {
  const lines = old.split(/[\r\n]+/).map(sentenceKey);
  const whole = new Set(lines.filter((line) => line.split(' ').length > 2));
  const isKnown = (line: string) => !line || lines.some((there) => standsAsSentences(there, line));
  return text
    .split(/[\r\n]+/)
    .filter((line) => !isKnown(sentenceKey(line)))
    .map((line) => {
      const fresh = splitSentences(line).filter((sentence) => !whole.has(sentenceKey(sentence)));
      return fresh.length === splitSentences(line).length ? line.trim() : fresh.join('\n');
    })
    .join('\n');
}

function standsAsSentences(line: string, words: string): boolean {
  for (let at = line.indexOf(words); at >= 0; at = line.indexOf(words, at + 1))
    if (/(?:^|[.!?] )$/.test(line.slice(0, at)) && /^(?:$|[.!?;,]+(?: |$))/.test(line.slice(at + words.length)))
      return true;
  return false;
}

/**
 * Takes out the very words that `fact` quotes, and not one beside them. Words that stand in several places say of none that it
 * is the one.
 */
export function withoutFact(text: string, fact: string): string {
  return fact
    .split(/\n{2,}/)
    .map((quote) => quote.replace(shownStamp, ''))
    .reduce(withoutWords, text);
}

function withoutWords(text: string, said: string): string {
  const words = said.match(/[\p{L}\p{N}][\p{L}\p{N}\p{M}]*/gu) ?? [];
  if (words.length === 0 || words.length > mostQuoted) return text;
  const unit = /[\p{Sc}%°](?=[.!?;,\s]*$)/u.test(said) ? '\\s?[\\p{Sc}%°]' : '';
  const quote = new RegExp(`${wordStart}${words.join('[^\\p{L}\\p{N}\\p{M}]+')}${wordEnd}${unit}`, 'giu');
  const [found, another] = text.matchAll(quote);
  if (!found || another) return text;
  const [before, after] = [text.slice(0, found.index), text.slice(found.index + found[0].length)];
  const isWhole =
    /(?:^|[\r\n。！？।]|[.!?]\s+|\S: |[-*•] +)["'„“»«(*_]*$/.test(before) &&
    /^["'“”»«)*_]*(?:$|[.!?;。！？।\r\n])/.test(after);
  // What is left of a sentence shows that something stood there.
  if (!isWhole) return joined(before, `…${after}`);
  return joined(withoutEnd(before, /["'„“»«(*_]/), after.replace(/^[^\p{L}\p{N}\s]+/u, ''));
}

/** Without the line or the paragraph of which nothing is left. All others stay as they are: they may be code or a table. */
function joined(before: string, after: string): string {
  const from = before.lastIndexOf('\n') + 1;
  const to = /[\r\n]|$/.exec(after)?.index ?? 0;
  const line = (before.slice(from) + after.slice(0, to)).replace(/(?<=\S)[ \t]{2,}/g, ' ').trimEnd();
  const [above, below] = [before.slice(0, from), after.slice(to)];
  if (/[\p{L}\p{N}]/u.test(line.replace(stamp, '').replace(/^\s*\d+[.)]/, ''))) return (above + line + below).trim();
  const isStamped = stamp.test(line) && /^\r?\n(?!\r?\n)/.test(below);
  const left = isStamped ? `${above}${line.trimEnd()} ${below.trimStart()}` : above + below.replace(/^\r?\n/, '');
  return left.replace(/\n{3,}/g, '\n\n').trim();
}

/** The sentences that say the same of another number or code. */
export function sameButForValue(text: string, fact: string): string[] {
  const withoutValue = (sentence: string) => sentenceKey(sentence).replace(/\S*\d\S*/g, '#');
  const wanted = withoutValue(fact);
  return wanted.includes('#') ? splitSentences(text).filter((sentence) => withoutValue(sentence) === wanted) : [];
}

/** Says when the text was said, unless it does so somewhere. */
export function datedText(text: string, at: string): string {
  return !text || stamp.test(text) || nextFacts.test(text) ? text : `${at}, memory: ${text}`;
}

/** For whoever sees only the beginning of a note. */
export function newestFactsFirst(text: string): string {
  const at = (part: string) => (stamp.test(part) ? (dayOf.exec(part)?.[0] ?? '') : '');
  return text
    .split(nextFacts)
    .reverse()
    .sort((a, b) => Number(at(a) < at(b)) - Number(at(a) > at(b)))
    .map((part) => part.replace(stamp, (from) => from.replace(/(?:, | · )[^,· ]+: ?$/, ': ')))
    .join('\n\n');
}
