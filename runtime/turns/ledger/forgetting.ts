import type { Services } from '../../services.ts';
import { dropAgentSessions, forgetSessionsWhenIdle } from '../sessions/drop-sessions.ts';
import { type ContextItem, isLive, refTarget } from './context-item.ts';
import { releaseOutput } from './keep-output.ts';
import { originalOf, withArguments } from './original.ts';
import { readEntry } from './read-entry.ts';
import { allThreads, type ThreadStore } from './thread-store.ts';

export function watchForRemovals(services: Services): void {
  services.bus.on('agent.removed', ({ id }) => {
    // One that is archived may come back, and then knows what it knew.
    if (!services.agents.get(id)) for (const store of allThreads(services)) if (store.agentId === id) store.clear();
    dropAgentSessions(services.db, id);
  });
}

export function forgetMatching(services: Services, test: (text: string) => boolean): number {
  let count = 0;
  for (const store of allThreads(services)) {
    const matches = (item: ContextItem) =>
      test(withArguments(originalOf(services, readEntry(services, store, item)))) ||
      test(JSON.stringify(store.wording(item.itemId).kept ?? '')) ||
      (item.condensed !== undefined && test(item.condensed));
    const items = store.all().filter(matches);
    for (const item of items) releaseOutput(services, refTarget(item, 'item') ?? '');
    forgetItems(services, store, [...items, ...store.shown().filter((item) => isLive(item) && matches(item))]);
    count += items.length;
  }
  return count;
}

/** The prompt's earlier sections may quote the items, and an engine's own session still holds them. */
export function forgetItems(services: Services, store: ThreadStore, items: ContextItem[]): void {
  if (items.length === 0) return;
  store.remove([...items, ...store.shown().filter(isLive)]);
  forgetSessionsWhenIdle(services, store.agentId);
}
