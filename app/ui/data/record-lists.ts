import type { Signal } from '@preact/signals';

interface Identified {
  id: string;
}

export function upsertInList<Item extends Identified>(list: Signal<Item[]>, item: Item): void {
  const index = list.peek().findIndex(({ id }) => id === item.id);
  list.value = index < 0 ? [...list.peek(), item] : list.peek().with(index, item);
}

export function removeFromList<Item extends Identified>(list: Signal<Item[]>, id: string): void {
  const rest = list.peek().filter((item) => item.id !== id);
  if (rest.length < list.peek().length) list.value = rest;
}

export function byId<Item extends Identified>(items: readonly Item[]): ReadonlyMap<string, Item> {
  return new Map(items.map((item) => [item.id, item]));
}
