import type { HistoryItem } from '../../../engines/contract/session-requests.ts';
import { isLive } from '../context-item.ts';
import type { Entry } from '../read-entry.ts';
import { allAsShown } from './as-shown.ts';

/** What an engine's `rebuild` fills a new session with. */
export function historyItems(entries: readonly Entry[]): HistoryItem[] {
  return allAsShown(entries.filter((entry) => !isLive(entry))).map(({ itemId, kind, text, call }) => {
    if (call) return { itemId, kind: 't', role: 'tool', text, call };
    if (kind === 'assistant') return { itemId, kind: 'a', role: 'assistant', text };
    return kind === 'reasoning'
      ? { itemId, kind: 'r', role: 'assistant', text }
      : { itemId, kind: 'm', role: 'user', text };
  });
}
