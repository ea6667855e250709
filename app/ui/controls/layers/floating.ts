import { signal } from '@preact/signals';

/** What lies over the page. A website in the window covers all of it, and has to make way. */
export const floating = signal<readonly HTMLElement[]>([]);

/** Gives the function that ends it. */
export function noteFloating(element: HTMLElement): () => void {
  floating.value = [...floating.peek(), element];
  return () => {
    floating.value = floating.peek().filter((other) => other !== element);
  };
}
