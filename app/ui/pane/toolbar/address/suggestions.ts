import { attempt } from '../../../../../common/attempt.ts';
import type { HistoryEntry } from '../../../../../common/desktop/web-tab-record.ts';
import { foldText } from '../../../../../common/text/fold-text.ts';
import { dayMs } from '../../../../../common/time/durations.ts';
import { addressToUrl, hostOf, isSearch, searchedText } from '../../../../../common/web-address.ts';

export interface Suggestion {
  kind: 'go' | 'search' | 'tab' | 'history';
  url: string;
  title: string;
  /** Of a website that is open already. */
  tabId?: string;
}

export type OpenWebsite = Pick<Suggestion, 'url' | 'title'> & { tabId: string };

const most = 8;

/** What the typed text may mean, the likeliest first. */
export function buildSuggestions(
  typed: string,
  { history, tabs, now }: { history: readonly HistoryEntry[]; tabs: readonly OpenWebsite[]; now: number },
): Suggestion[] {
  const text = typed.trim();
  if (!text) return [];
  const words = foldText(text).split(/\s+/);
  const visits = new Map(history.map((entry) => [entry.url, frecency(entry, now)]));
  const openTabs = tabs.flatMap((tab) => {
    const match = matchScore(words, tab);
    return match > 0
      ? { kind: 'tab' as const, ...tab, title: tab.title || tab.url, score: match + 2 + (visits.get(tab.url) ?? 0) }
      : [];
  });
  const visited = history.flatMap(({ url, title }) => {
    const match = openTabs.some((tab) => tab.url === url) ? 0 : matchScore(words, { url, title });
    return match > 0 ? { kind: 'history' as const, url, title, score: match + (visits.get(url) ?? 0) } : [];
  });
  const found = [...openTabs, ...visited]
    .sort((one, other) => other.score - one.score)
    .map(({ score: _, ...suggestion }): Suggestion => suggestion);

  const meant = typedEntry(text);
  const [best] = found;
  // Whoever types the first letters of a site mostly wants that site.
  const isSite = meant?.kind === 'search' && words.length === 1 && best && hostOf(best.url).startsWith(words[0] ?? '');
  const all = [isSite && !text.startsWith('?') && best, meant, ...found].flatMap((one) => one || []);
  return all.filter((one, place) => all.findIndex((other) => isSame(one, other)) === place).slice(0, most);
}

/** What Enter means for the text alone; nothing for an address that cannot be opened. */
function typedEntry(text: string): Suggestion | undefined {
  const url = attempt(() => addressToUrl(text));
  if (!url) return undefined;
  return isSearch(text) ? { kind: 'search', url, title: searchedText(text) } : { kind: 'go', url, title: url };
}

function isSame(one: Suggestion, other: Suggestion): boolean {
  return one.url === other.url || (one.tabId !== undefined && one.tabId === other.tabId);
}

/** 0 unless every word is found somewhere; the beginning of the host counts most. */
function matchScore(words: readonly string[], { url, title }: Pick<Suggestion, 'url' | 'title'>): number {
  const address = attempt(() => new URL(url));
  if (!address || !/^https?:$/.test(address.protocol)) return 0;
  const host = address.hostname.replace(/^www\./, '');
  const rest = (address.pathname + address.search).toLowerCase();
  const name = foldText(title);
  const parts = [...host.split('.'), ...name.split(/[^\p{L}\p{N}]+/u)];
  const scores = words.map((word): number => {
    if (host.startsWith(word)) return 6;
    if (parts.some((part) => part.startsWith(word))) return 3;
    if (host.includes(word) || name.includes(word)) return 1.5;
    return rest.includes(word) ? 1 : 0;
  });
  return scores.includes(0) ? 0 : scores.reduce((sum, score) => sum + score, 0);
}

/** Often and lately visited. */
function frecency({ visits, at }: HistoryEntry, now: number): number {
  return Math.log2(1 + visits) + 2 / (1 + Math.max(0, now - at) / dayMs);
}
