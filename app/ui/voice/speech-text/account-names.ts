import type { Account } from '../../../../common/records/account.ts';
import { splitWords } from '../../../../common/text/fold-text.ts';

const leastChars = 4;
const mostWords = 4;

/** What the person's accounts may be called. Speech models like to write such names into silence. */
export function accountTerms(accounts: readonly Pick<Account, 'email' | 'label'>[]): string[] {
  const terms = accounts.flatMap(({ email, label }) => {
    const address = email?.trim().toLowerCase() ?? '';
    const names = [address.split('@', 1)[0] ?? '', label?.trim().toLowerCase() ?? ''];
    return [address, ...names.filter((name) => name.length >= leastChars)];
  });
  return [...new Set(terms.filter(Boolean))];
}

/** Whether a transcript says one account's name and nothing else, in whatever order its words came. */
export function isOnlyAccountName(transcript: string, terms: readonly string[]): boolean {
  const words = plainWords(transcript);
  if (words.length === 0 || words.length > mostWords) return false;
  const length = words.join('').length;
  const names = terms.map((term) => plainWords(term).join(''));
  return names.some((name) => name.length >= leastChars && name.length === length && isMadeOf(name, words));
}

function isMadeOf(name: string, words: readonly string[]): boolean {
  if (words.length === 0) return name === '';
  return words.some((word, at) => name.startsWith(word) && isMadeOf(name.slice(word.length), words.toSpliced(at, 1)));
}

function plainWords(text: string): string[] {
  return splitWords(text.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase());
}
