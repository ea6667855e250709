import type { Turns } from '../../../machine/in-turns.ts';
import type { Services } from '../../services.ts';
import { dropAgentSessions, forgetSessionsWhenIdle } from '../sessions/drop-sessions.ts';
import { type ContextItem, isLive, refTarget } from './context-item.ts';
import { releaseOutput } from './keep-output.ts';
import { originalOf, withArguments } from './original.ts';
import { readLedgerEntry } from './read-entry.ts';
import { allThreads, type ThreadStore } from './thread-store.ts';

export function watchForRemovals(services: Services): void {
  services.bus.on('agent.removed', ({ id }) => {
    // One that is archived may come back, and then knows what it knew.
    if (!services.agents.get(id)) for (const store of allThreads(services)) if (store.agentId === id) store.clear();
    dropAgentSessions(services.db, id);
  });
}

/** How the copies of forgotten words are known. */
export interface WordsToForget {
  isCopy(text: string): boolean;
  /** Quick, for a text as it is stored; it may only be wrong about one that is no copy. */
  mayBeCopy(stored: string): boolean;
}

const itemsAtOnce = 100;

/** Gives the number of items forgotten, whichever agent had them. */
export function* forgetWords(services: Services, { isCopy, mayBeCopy }: WordsToForget): Turns<number> {
  let count = 0;
  for (const store of allThreads(services)) {
    for (let after = 0; ; ) {
      const stored = store.storedTexts(after, itemsAtOnce);
      const found: ContextItem[] = [];
      for (const { place, text } of stored) {
        const item = text === null || mayBeCopy(text) ? store.at(place) : undefined;
        if (!item) continue;
        if (holds(services, store, item, isCopy)) found.push(item);
        yield;
      }
      for (const item of found) releaseOutput(services, refTarget(item, 'item') ?? '');
      forgetItems(services, store, found);
      count += found.filter((item) => !isLive(item)).length;
      yield;
      if (stored.length < itemsAtOnce) break;
      after = stored.at(-1)?.place ?? after;
    }
  }
  return count;
}

function holds(services: Services, store: ThreadStore, item: ContextItem, test: (text: string) => boolean): boolean {
  return (
    test(withArguments(originalOf(services, readLedgerEntry(services, store, item)))) ||
    test(JSON.stringify(store.wording(item.itemId).kept ?? '')) ||
    (item.condensed !== undefined && test(item.condensed))
  );
}

/** The prompt's earlier sections may quote the items, and an engine's own session still holds them. */
export function forgetItems(services: Services, store: ThreadStore, items: ContextItem[]): void {
  if (items.length === 0) return;
  store.remove([...items, ...store.shown().filter(isLive)]);
  forgetSessionsWhenIdle(services, store.agentId);
}
