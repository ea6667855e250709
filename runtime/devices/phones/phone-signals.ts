// What a phone says of its app's page, for whoever keeps its records up to date.
import type { EventBus } from '../../storage/event-bus.ts';

export interface PhonePage {
  /** Rises whenever the page is loaded anew. */
  gen: number;
  front: boolean;
  ready: boolean;
}

/** How far a running `sync.lists` call has come on the phone. */
export type ListsHop = (phase: 'posted' | 'page', page: Pick<PhonePage, 'gen' | 'front'>) => void;

type PageListener = (deviceId: string, page: PhonePage) => void;

const pageListeners = new WeakMap<EventBus, Set<PageListener>>();
const hopListeners = new WeakMap<AbortSignal, ListsHop>();

export function onPhonePage(bus: EventBus, listener: PageListener): () => void {
  const listeners = pageListeners.get(bus) ?? new Set();
  pageListeners.set(bus, listeners.add(listener));
  return () => void listeners.delete(listener);
}

export function tellPhonePage(bus: EventBus, deviceId: string, page: PhonePage): void {
  for (const listener of pageListeners.get(bus) ?? []) listener(deviceId, page);
}

/** `call` is the signal that was given to the call. */
export function onListsHop(call: AbortSignal, listener: ListsHop): () => void {
  hopListeners.set(call, listener);
  return () => void (hopListeners.get(call) === listener && hopListeners.delete(call));
}

export function tellListsHop(call: AbortSignal, ...[phase, page]: Parameters<ListsHop>): void {
  hopListeners.get(call)?.(phase, page);
}
