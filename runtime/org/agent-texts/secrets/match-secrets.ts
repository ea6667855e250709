import type { Services } from '../../../services.ts';
import { SimilarWorkIndex } from '../../../tasks/similar/similar-work-index.ts';
import { lookUp } from '../look-up.ts';
import { heldTerms, namedIds, queryTerms } from './query-terms.ts';
import { documentVersion, searchDocument } from './search-document.ts';
import { type SecretEntry, secretEntries } from './secret-entries.ts';

interface SecretMatch {
  entry: SecretEntry;
  /** The searched text holds the id of the secret, or of one of its fields. */
  exact: boolean;
  /** How many of the text's terms it holds. */
  held: number;
  /** Its label, id or tags hold one of them. */
  named: boolean;
  /** From 0 to 1, by the word index. */
  score: number;
}

type Rank = (match: SecretMatch) => number;

const exactness: Rank = ({ exact }) => Number(exact);
const termsHeld: Rank = ({ held }) => held;
// Rounded, so that use decides between entries that fit about equally well.
const roughScore: Rank = ({ score }) => Math.round(score * 10);
const tieBreaks: Rank[] = [({ entry }) => entry.uses, ({ entry }) => entry.lastUsedAt ?? 0, ({ score }) => score];

const indexes = new WeakMap<Services, SimilarWorkIndex>();

/** The catalog's entries that fit a text, best first. Without a text: all of them, the most used first. */
export function matchSecrets(services: Services, text: string): SecretMatch[] {
  const entries = secretEntries(services);
  if (!text.trim()) return ranked(entries.map((entry) => ({ entry, exact: false, held: 0, named: false, score: 0 })));

  const terms = queryTerms(text);
  const ids = namedIds(text);
  if (entries.length === 0 || (terms.length === 0 && ids.size === 0)) return [];
  const scores = lookUp(services, () => searchScores(services, entries, text));
  const matches = entries.map((entry) => {
    const { title, description, body } = searchDocument(entry);
    return {
      entry,
      exact: [entry, ...(entry.fields ?? [])].some(({ id }) => ids.has(id.toLowerCase())),
      held: heldTerms(terms, [title, description, body].join('\n')),
      named: heldTerms(terms, [title, ...(entry.tags ?? [])].join('\n')) > 0,
      score: scores?.get(entry.id) ?? 0,
    };
  });
  const sure = matches.filter(({ exact, held }) => exact || held > 0);
  return ranked(sure.length > 0 ? sure : matches.filter(({ score }) => score > 0), exactness, termsHeld, roughScore);
}

/** The few entries that a text speaks of by name. */
export function namedSecrets(services: Services, text: string, count = 3): SecretMatch[] {
  const matches = matchSecrets(services, text).filter(({ exact, named }) => exact || named);
  return ranked(matches, exactness, roughScore, termsHeld).slice(0, count);
}

function searchScores(services: Services, entries: SecretEntry[], text: string): Map<string, number> {
  const index = indexes.get(services) ?? new SimilarWorkIndex();
  indexes.set(services, index);
  index.sync(
    entries.map((entry) => {
      const document = searchDocument(entry);
      return { id: entry.id, version: documentVersion(document), text: () => document };
    }),
  );
  return new Map(index.search(text, entries.length).map(({ id, score }) => [id, score]));
}

/** Highest first by each rank in turn. */
function ranked(matches: SecretMatch[], ...ranks: Rank[]): SecretMatch[] {
  const all = [...ranks, ...tieBreaks];
  return matches.sort(
    (a, b) => all.map((rank) => rank(b) - rank(a)).find(Boolean) ?? a.entry.label.localeCompare(b.entry.label),
  );
}
