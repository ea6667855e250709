import { clamp } from '../../../common/clamp.ts';
import { compareText } from '../../../common/text/compare-text.ts';
import type { Services } from '../../services.ts';
import type { LibraryEntry } from './library-entry.ts';
import type { LibraryFilter, LibraryStore } from './library-store.ts';
import { keywords, queryTerm, wordHits } from './library-words.ts';

interface SearchOptions extends LibraryFilter {
  limit?: number;
  page?: number;
  /** Allows a page of 200. */
  wide?: boolean;
}

interface LibraryHit {
  entry: LibraryEntry;
  score: number;
  /** How many of the query's keywords it holds. */
  matched: number;
}

/** A query without keywords browses by rating. */
export function searchLibrary(
  { library }: Services,
  query: string,
  { limit = 10, page: wantedPage = 1, wide, ...filter }: SearchOptions = {},
): { hits: LibraryHit[]; total: number; more: boolean } {
  const size = clamp(Math.floor(limit), 1, wide ? 200 : 30);
  const end = Math.max(1, Math.floor(wantedPage)) * size;
  const hits = candidates(library.store(), keywords(query), filter);
  hits.sort((a, b) => b.score - a.score || compareText(a.entry.id, b.entry.id));
  return { hits: hits.slice(end - size, end), total: hits.length, more: hits.length > end };
}

function candidates(store: LibraryStore, words: string[], filter: LibraryFilter): LibraryHit[] {
  if (words.length === 0)
    return store.bestRated(filter).map((entry) => ({ entry, score: libraryScore(entry), matched: 0 }));
  const found = store.matching(words.map(queryTerm).join(' OR '), filter);
  const best = Math.max(0, ...found.map(({ strength }) => strength));
  return found.map(({ entry, strength }) => ({
    entry,
    score: libraryScore(entry, best > 0 ? Math.max(0, strength) / best : 1),
    matched: wordHits(words, `${entry.name} ${entry.description}`),
  }));
}

function libraryScore(
  { stars, votes, ghStars, uses }: Pick<LibraryEntry, 'stars' | 'votes' | 'ghStars' | 'uses'>,
  relevance?: number,
): number {
  // Five imagined ratings of three stars keep a single vote from deciding.
  const rating = ((stars + 15) / (votes + 5) - 3) / 2;
  const starred = Math.min(1, Math.log10(1 + Math.max(0, ghStars)) / 5);
  const used = Math.min(1, Math.log10(1 + Math.max(0, uses)) / 4);
  return relevance === undefined
    ? 0.6 * rating + 0.3 * starred + 0.1 * used
    : relevance * (1 + 0.35 * rating + 0.15 * starred + 0.05 * used);
}

/** One weight for each keyword: the fewer entries hold it, the more it says. */
export function wordRarity({ library }: Services, words: readonly string[]): number[] {
  const store = library.store();
  const all = Math.max(1, store.count());
  return words.map((word) => Math.log((all + 1) / (Math.min(store.countMatches(queryTerm(word)), all) + 1)) + 0.01);
}
