import type { ReadonlySignal } from '@preact/signals';
import { useEffect } from 'preact/hooks';

/** A list that is kept current while somebody holds it. */
export interface HeldList<Item> {
  items: ReadonlySignal<readonly Item[]>;
  loaded: ReadonlySignal<boolean>;
  error: ReadonlySignal<string | null>;
  reload(): Promise<unknown>;
  /** Gives the function that lets go. */
  hold(): () => void;
}

/** Holds the list while the view is shown. */
export function useList<Item>(list: HeldList<Item>) {
  useEffect(() => list.hold(), [list]);
  const error = list.error.value ?? undefined;
  return { data: list.items.value, error, loading: !list.loaded.value && !error, reload: () => list.reload() };
}
