import { foldForMatch } from '../../../../common/text/keywords.ts';

export const peopleFolder = 'company/people';

/** Not after a short word, a day's number or a title, and not inside "z.B.". */
const sentenceEnd =
  /[\r\n]+|(?<=[.!?])(?<!(?:^|[\s(])(?:\p{L}{1,3}|\d{1,2}|Prof|Dipl|geb|inkl)\.)(?<!\.\p{L}\.)[ \t]+/u;

function splitSentences(text: string): string[] {
  return text
    .split(sentenceEnd)
    .map((sentence) => sentence.trim())
    .filter(Boolean);
}

function sentenceKey(sentence: string): string {
  const bare = sentence.replace(/^[-*•]\s+/, '').replace(/^\d{4}-\d\d-\d\d, \S+: /, '');
  return foldForMatch(bare).replace(/[.!?;,]+$/, '');
}

/** A person's note only grows: the sentences it lacks go below it, behind the `stamp`. Nothing when it lacks none. */
export function mergePersonNote(old: string, added: string, stamp: string): string | undefined {
  const present = new Set(['', ...splitSentences(old).map(sentenceKey)]);
  const fresh = splitSentences(added).filter((sentence) => {
    const key = sentenceKey(sentence);
    return !present.has(key) && present.add(key);
  });
  return fresh.length > 0 ? `${old}\n\n${stamp}: ${fresh.join('\n')}` : undefined;
}
