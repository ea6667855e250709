import { mainThread } from '../../../common/threads.ts';
import type { Services } from '../../services.ts';
import { dropAgentSessions, dropSessionsWhenIdle } from '../sessions/drop-sessions.ts';
import { type ContextItem, isLive, refTarget } from './context-item.ts';
import { originalOf, withArguments } from './original.ts';
import { readEntry } from './read-entry.ts';
import { titleOf } from './record/title-of.ts';
import { allThreads, ThreadStore } from './thread-store.ts';

/** The ledger holds copies. What is deleted or becomes a secret elsewhere must not live on in them. */
export function watchForRemovals(services: Services): void {
  const { bus, chats } = services;
  bus.on('message.removed', ({ id, conversationId }) => {
    for (const { memberId } of chats.members(conversationId)) {
      const store = new ThreadStore(services, memberId, mainThread);
      forgetItems(services, store, store.withRef(`msg:${id}`));
    }
  });
  bus.on('conversation.removed', () => {
    const isGone = (item: ContextItem) => {
      const messageId = refTarget(item, 'msg');
      return messageId !== undefined && !chats.message(messageId);
    };
    for (const store of allThreads(services)) forgetItems(services, store, store.all().filter(isGone));
  });
  bus.on('agent.removed', ({ id }) => {
    for (const store of allThreads(services)) if (store.agentId === id) store.clear();
    dropAgentSessions(services.db, id);
  });
  services.secrets.observe(() => {
    for (const store of allThreads(services)) maskAnew(services, store);
  });
}

export function forgetMatching(services: Services, test: (text: string) => boolean): number {
  let count = 0;
  for (const store of allThreads(services)) {
    const matches = (item: ContextItem) =>
      test(withArguments(originalOf(services, readEntry(services, store, item)))) ||
      (item.condensed !== undefined && test(item.condensed));
    const items = store.all().filter(matches);
    forgetItems(services, store, [...items, ...store.shown().filter((item) => isLive(item) && matches(item))]);
    count += items.length;
  }
  return count;
}

/** The prompt's earlier sections may quote the items, and an engine's own session still holds them. */
function forgetItems(services: Services, store: ThreadStore, items: ContextItem[]): void {
  if (items.length === 0) return;
  store.remove([...items, ...store.shown().filter(isLive)]);
  dropSessionsWhenIdle(services, store.agentId);
}

/** A value is most often saved soon after it was said. Hidden items are masked when they are read. */
function maskAnew({ secrets }: Services, store: ThreadStore): void {
  for (const item of store.inPlay()) {
    const wording = store.wording(item.itemId);
    const text = wording.text && secrets.redact(wording.text);
    const condensed = item.condensed && secrets.redact(item.condensed);
    const title = text !== wording.text ? titleOf(text ?? '') : secrets.redact(item.title);
    if (text !== wording.text) store.saveWording(item.itemId, { ...wording, text });
    if (title !== item.title || condensed !== item.condensed) store.update({ ...item, title, condensed });
  }
}
