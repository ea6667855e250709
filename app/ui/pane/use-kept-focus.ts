import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';

/** When a render takes away what had the focus within the box, or takes it off the Tab order, `selector` gets it. */
export function useKeptFocus(box: RefObject<HTMLElement | null>, selector: string): void {
  const hadFocus = box.current?.contains(document.activeElement);
  useLayoutEffect(() => {
    if (!hadFocus || !document.activeElement?.matches('body, [role="tab"][tabindex="-1"]')) return;
    box.current?.querySelector<HTMLElement>(selector)?.focus({ preventScroll: true });
  });
}
