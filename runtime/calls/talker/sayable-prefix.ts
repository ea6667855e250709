import { speakablePrefix } from '../words/talker/voice-answer.ts';

/** Its end is heard as one, so it has to be one. */
const shortestSentence = 15;
const shortestClause = 8;
const sentenceEnd = /(?:[.!?…]["'”’»)\]]*(?=\s|$)|\n)/g;
const abbreviations =
  /(?:^|[\s(])(?:ca|bzw|usw|etc|vgl|ggf|evtl|inkl|zzgl|bspw|Nr|Dr|Prof|Hr|Fr|St|Str|Tel|Mio|Mrd|Mr|Mrs|Ms|Jr|vs|approx|[\p{L}\d]|(?:\p{L}\.)+\p{L})$/iu;

/** Of an answer that is still being written, what can be read aloud already: whole sentences, else a first clause. */
export function sayablePrefix(answer: string): string {
  const text = speakablePrefix(answer);
  let end = 0;
  for (const { 0: mark, index } of text.matchAll(sentenceEnd)) {
    const at = index + mark.length;
    if (at - end >= shortestSentence && !isWithin(text, mark, index)) end = at;
  }
  return text.slice(0, end || clauseEnd(text)).trim();
}

/** "z.B." and "3. Mai" end no sentence. */
function isWithin(text: string, mark: string, index: number): boolean {
  if (!mark.startsWith('.')) return false;
  return abbreviations.test(text.slice(0, index)) || /^\s+\p{Ll}/u.test(text.slice(index + mark.length));
}

function clauseEnd(text: string): number {
  const comma = /,(?=\s|$)/g;
  for (const { index } of text.matchAll(comma)) {
    const isNumber = index === text.length - 1 && /\d/.test(text[index - 1] ?? '');
    if (index >= shortestClause && !isNumber) return index + 1;
  }
  return 0;
}
