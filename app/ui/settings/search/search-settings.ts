import { useEffect } from 'preact/hooks';
import { holdsWords } from '../../../../common/text/holds-words.ts';
import { together } from '../../controls/listen.ts';
import { allowedPages, type SettingsPage } from '../settings-pages.ts';
import { searchedWords } from './searched-words.ts';

/** The pages that hold every word of the query, in their title, their keywords or what they list. */
export function searchSettings(query: string, pages = allowedPages()): SettingsPage[] {
  return pages.filter(({ id, title }) => {
    const { keywords = [], holdings } = searchedWords[id] ?? {};
    return holdsWords(query, title, ...keywords, ...(holdings?.() ?? []));
  });
}

/** Keeps what the pages list loaded while there is a query. */
export function useSearchData(query: string): void {
  const searching = query.trim() !== '';
  useEffect(() => (searching ? holdSearchData() : undefined), [searching]);
}

function holdSearchData(): () => void {
  return together(...allowedPages().flatMap(({ id }) => searchedWords[id]?.lists?.map((list) => list.hold()) ?? []));
}
