import { cleanLine } from '../text/cut-text.ts';

const maxTerms = 1000;
const maxTermChars = 80;

/** New terms go to the end, in their new spelling; beyond the limit the oldest drop out. */
export function mergeVocabulary(current: readonly string[], added: readonly string[]): string[] {
  const fresh = new Map<string, string>();
  for (const term of added.map(cleanLine))
    if (term && term.length <= maxTermChars && !fresh.has(term.toLowerCase())) fresh.set(term.toLowerCase(), term);
  return [...current.filter((term) => !fresh.has(cleanLine(term).toLowerCase())), ...fresh.values()].slice(-maxTerms);
}
