import { stemWord } from '../../../common/text/search-text.ts';
import { keyTerms } from './key-terms.ts';
import { matchQuery, prefixTerm } from './match-query.ts';

const maxKeyTerms = 48;
const longestUnstemmed = 6;
const smallestPart = 4;

/** The FTS5 query for a text, widened by what the index holds; empty when the text has no word to search for. */
export function indexQuery(text: string, indexed: (term: string) => boolean): string {
  const terms = keyTerms(text, maxKeyTerms);
  const words = new Set([
    ...terms.map((term) => (term.length > longestUnstemmed ? stemWord(term) : term)),
    ...terms.flatMap((term) => compoundParts(term, indexed)),
    ...matchQuery(text, { maxTokens: maxKeyTerms }).added,
  ]);
  return [...words].map(prefixTerm).join(' OR ');
}

/** "steuerberatung" as "steuer" and "beratung", when the index knows both. */
function compoundParts(term: string, indexed: (term: string) => boolean): string[] {
  const parts: string[] = [];
  for (let cut = smallestPart; cut <= term.length - smallestPart; cut++) {
    const [first, second] = [term.slice(0, cut), term.slice(cut)];
    if (indexed(first) && (indexed(second) || indexed(stemWord(second)))) parts.push(first, stemWord(second));
  }
  return parts;
}
