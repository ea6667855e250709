import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';

/** Lets a text field grow with its text, up to so many pixels or to 40 % of the window. */
export function useAutosize(
  field: RefObject<HTMLTextAreaElement | null>,
  inputs: readonly unknown[],
  limit: number | 'window' = 'window',
): void {
  useLayoutEffect(() => {
    if (field.current) autosize(field.current, limit === 'window' ? Math.round(innerHeight * 0.4) : limit);
  }, inputs);
}

function autosize(field: HTMLTextAreaElement, limit: number): void {
  field.style.height = 'auto';
  const { scrollHeight, offsetHeight, clientHeight } = field;
  if (scrollHeight) field.style.height = `${Math.min(scrollHeight + offsetHeight - clientHeight, limit)}px`;
}
