import { signal } from '@preact/signals';

/** Counts the files that this page has written on the PC. */
export const savedFileCount = signal(0);

/** For lists that hear of no edit by hand. Gives the function that stops it. */
export function onFileSaved(listener: () => void): () => void {
  const before = savedFileCount.peek();
  return savedFileCount.subscribe((count) => count > before && listener());
}
