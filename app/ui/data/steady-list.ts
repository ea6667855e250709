import { computed, type ReadonlySignal } from '@preact/signals';
/** A computed list that stays the old one, and so wakes none of its readers, while its items are alike. */
export function steadyList<Item>(
  compute: () => readonly Item[],
  alike?: (a: Item, b: Item) => boolean,
): ReadonlySignal<readonly Item[]> {
  let kept: readonly Item[] = [];
  return computed(() => {
    const next = compute();
    const stays = (item: Item, index: number) => {
      const old = kept[index];
      return old === item || (old !== undefined && alike?.(old, item));
    };
    if (next.length !== kept.length || !next.every(stays)) kept = next;
    return kept;
  });
}
