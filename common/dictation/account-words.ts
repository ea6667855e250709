import { cleanLine, firstChars } from '../text/cut-text.ts';
import { escapeRegExp } from '../text/escape.ts';
import { foldedWords } from '../text/unparted-words.ts';

// Given silence, a transcriber may answer with the name of the account that it runs under, or a name from its prompt.

const leastChars = 4;
const maxTermChars = 80;
const mailAddress = /[^\s@]{1,64}@[^\s@]{1,255}\.\p{L}{2,}/gu;

export function accountWords(accounts: readonly { email?: string; label: string }[]): string[] {
  const words = accounts.flatMap(({ email = '', label }) => [email, email.replace(/@.*/, ''), label]);
  return [...new Set(words.map((word) => word.trim().toLowerCase()))].filter((word) => word.length >= leastChars);
}

/** One to four words that, in some order, spell an account word. */
export function isOnlyAccountName(text: string, terms: readonly string[]): boolean {
  const words = foldedWords(text);
  if (words.length === 0 || words.length > 4) return false;
  return terms
    .map((term) => foldedWords(term).join(''))
    .some((term) => term.length >= leastChars && spell(words, term));
}

export function stripAccountWords(text: string, terms: readonly string[]): string {
  const wholeWord = (term: string) => new RegExp(`(?<![\\p{L}\\p{N}])${escapeRegExp(term)}(?![\\p{L}\\p{N}])`, 'giu');
  return terms
    .reduce((rest, term) => rest.replace(wholeWord(term), ''), text.replace(mailAddress, ''))
    .replace(/[ \t]{2,}/g, ' ')
    .trim();
}

/** The person's names and terms, the newest first, as far as they fit. */
export function vocabularyPrompt(
  vocabulary: readonly string[],
  maxChars: number,
  terms: readonly string[],
): string | undefined {
  let prompt = '';
  for (const given of vocabulary.toReversed()) {
    const term = firstChars(cleanLine(given), maxTermChars);
    if (!term || /\S@\S/.test(term) || terms.includes(term.toLowerCase())) continue;
    const longer = prompt ? `${prompt}, ${term}` : term;
    if (longer.length > maxChars) break;
    prompt = longer;
  }
  return prompt || undefined;
}

function spell(words: string[], term: string): boolean {
  if (words.length === 0) return term === '';
  return words.some((word, at) => term.startsWith(word) && spell(words.toSpliced(at, 1), term.slice(word.length)));
}
