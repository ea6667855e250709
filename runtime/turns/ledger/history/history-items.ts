import type { HistoryItem } from '../../../engines/contract/session-requests.ts';
import { isLive } from '../context-item.ts';
import type { Entry } from '../read-entry.ts';
import { allAsShown } from './as-shown.ts';

/** What an engine's `rebuild` fills a new session with. */
export function historyItems(entries: readonly Entry[]): HistoryItem[] {
  return allAsShown(entries.filter((entry) => !isLive(entry))).map(historyItem);
}

function historyItem({ itemId, kind, state, text, call, signed, origin: made }: Entry): HistoryItem {
  const origin = made && {
    engine: made.engine,
    accountId: signed?.accountId,
    model: signed?.model ?? made.model ?? '',
  };
  if (call) return { itemId, kind: 't', role: 'tool', text, call, origin };
  if (kind === 'assistant') return { itemId, kind: 'a', role: 'assistant', text };
  if (kind !== 'reasoning') return { itemId, kind: 'm', role: 'user', text };
  // The signature does not cover a condensed text.
  const reasoning = signed && state === 'keep' ? { signature: signed.signature } : undefined;
  return { itemId, kind: 'r', role: 'assistant', text, reasoning, origin };
}
