// A note that grows, such as one about a person: facts below each other, and before those that came later stands when they
// were said: "2026-03-02 10:05, chat:1.1.5: She lives in Graz."
import { foldForMatch } from '../../../common/text/keywords.ts';
import { spacedWords } from './text-similarity.ts';

/** Not after a short word, a day's number or a title, and not inside "z.B.". */
const sentenceEnd =
  /[\r\n]+|(?<=[.!?])(?<!(?:^|[\s(])(?:\p{L}{1,3}|\d{1,2}|Prof|Dipl|geb|inkl)\.)(?<!\.\p{L}\.)[ \t]+/u;
const day = String.raw`\d{4}-\d\d-\d\d(?: \d\d:\d\d)?`;
const stamp = new RegExp(`^${day}, (?:said by [^·\\n]+· )?\\S+:(?: |$)`);
const dayOf = new RegExp(`^${day}`);
const nextFacts = new RegExp(`\\n{2,}(?=${day}, )`);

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
  return foldForMatch(sentence.replace(/^[-*•]\s+/, '').replace(stamp, '')).replace(/[.!?;,]+$/, '');
}

/** The sentences of a text that the older one does not have. */
export function newSentences(old: string, text: string): string[] {
  const present = new Set(['', ...splitSentences(old).map(sentenceKey)]);
  return splitSentences(text).filter((sentence) => {
    const key = sentenceKey(sentence);
    return !present.has(key) && present.add(key);
  });
}

/** The note with the sentences that it lacks, and without what they put right. Nothing when it lacks none. */
export function withFacts(old: string, { text, stamp: from, instead }: NewFacts): string | undefined {
  const fresh = newSentences(old, text);
  return fresh.length > 0
    ? [withoutFact(old, instead), `${from}: ${fresh.join('\n')}`].filter(Boolean).join('\n\n')
    : undefined;
}

/** Takes out the sentences that `fact` quotes. Words that are only a small part of one take nothing away. */
export function withoutFact(text: string, fact: string): string {
  const quoted = spacedWords(fact);
  const isQuoted = (sentence: string) => {
    const words = spacedWords(sentence.replace(stamp, ''));
    return words.trim() && (quoted.includes(words) || (words.includes(quoted) && quoted.length * 1.5 >= words.length));
  };
  if (!quoted.trim()) return text;
  return text
    .split(/\n{2,}/)
    .flatMap((paragraph) => {
      const gone = splitSentences(paragraph).filter(isQuoted);
      const rest = gone.reduce((left, sentence) => left.replace(sentence.replace(stamp, ''), ''), paragraph).trim();
      return gone.length === 0 ? paragraph : rest.replace(stamp, '').trim() ? rest.replace(/[ \t]{2,}/g, ' ') : [];
    })
    .join('\n\n');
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
export function newestFirst(text: string): string {
  const at = (part: string) => (stamp.test(part) ? (dayOf.exec(part)?.[0] ?? '') : '');
  return text
    .split(nextFacts)
    .reverse()
    .sort((a, b) => Number(at(a) < at(b)) - Number(at(a) > at(b)))
    .map((part) => part.replace(stamp, (from) => from.replace(/(?:, | · )[^,· ]+: ?$/, ': ')))
    .join('\n\n');
}
