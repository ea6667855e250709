import { foldText, isFoundIn } from '../../../../common/text/fold-text.ts';
import type { IconName } from '../../controls/icon-names.ts';

export interface PaletteEntry {
  id: string;
  group: 'Actions' | 'Calls' | 'Chats' | 'Agents' | 'Settings' | 'Tasks' | 'Memory' | 'Messages';
  label: string;
  hint?: string;
  icon: IconName;
  run(): unknown;
  /** The search goes on with it. */
  staysOpen?: true;
}

const mostSuggested = 14;
const foundByContent = 2;

/** The best first, equals in the given order. `byContent` are entries that matched elsewhere than in their words. */
export function rankEntries(
  entries: readonly PaletteEntry[],
  query: string,
  byContent: readonly PaletteEntry[] = [],
): PaletteEntry[] {
  const scored = entries
    .map((entry) => ({ entry, score: paletteScore(entry, query) }))
    .filter(({ score }) => score >= 0);
  const unlisted = byContent.filter(({ id }) => !scored.some(({ entry }) => `${entry.id}:holds` === id));
  return [...scored, ...unlisted.map((entry) => ({ entry, score: foundByContent }))]
    .sort((a, b) => b.score - a.score)
    .slice(0, query ? undefined : mostSuggested)
    .map(({ entry }) => entry);
}

/** −1 for no match. */
export function paletteScore(
  { group, label, hint }: Pick<PaletteEntry, 'group' | 'label' | 'hint'>,
  typed: string,
): number {
  const query = foldText(typed);
  if (!query) return ['Chats', 'Actions'].indexOf(group) + 1;
  const text = foldText(label);
  const words = text.split(/\s+/);
  if (text.startsWith(query)) return 10;
  if (words.some((word) => word.startsWith(query))) return 8;
  if (text.includes(query)) return 6;
  if (hint && isFoundIn(query, hint)) return 3;
  return query.length >= 3 && hasLettersInOrder(words, query) ? 1 : -1;
}

/** From the first word that begins as the query does. */
function hasLettersInOrder(words: string[], query: string): boolean {
  const first = words.findIndex((word) => word[0] === query[0]);
  if (first < 0) return false;
  let found = 0;
  for (const letter of words.slice(first).join(' ').split('')) if (letter === query[found]) found++;
  return found === query.length;
}
