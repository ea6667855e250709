import { textPortion } from '../../../../common/portion.ts';
import type { ParsedMail } from './parse-message.ts';

const maxQuoted = 8000;

declare const made: unique symbol;

/** What stands in a letter. Only this file makes it, so that no letter says more than the question about it has shown. */
export type LetterText = string & { readonly [made]: true };

/**
 * The agent's words as a letter bears them, and as the person reads them who is asked about it. Whatever is added here,
 * `mail-tool-table.ts` tells agents, or they add it, too. It is made for the question and again for the letter: what may
 * change between the two, `NamedFacts` holds, so that no other letter goes.
 */
export function letterText(written: string): LetterText {
  return written as LetterText;
}

/** The letter that is answered stands below: the person knows it, and the question names it by its head. */
export function quoteReply(
  reply: LetterText,
  { date, from, text }: Pick<ParsedMail, 'date' | 'from' | 'text'>,
): LetterText {
  const [author] = from;
  const quoted = textPortion(text, maxQuoted, (left) => `${left} more characters`)
    .split('\n')
    .map((line) => `> ${line}`.trimEnd());
  const intro = `On ${date ?? 'an earlier date'}, ${author?.name ?? author?.address ?? 'someone'} wrote:`;
  return [reply.trimEnd(), '', intro, ...quoted, ''].join('\n') as LetterText;
}
