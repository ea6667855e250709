import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';

// The list is a short stop on the way to the composer: Tab enters one row and goes through its controls, and the
// arrow keys go from row to row.

const rowSelector = '[data-message-id]';
const controls = 'a[href], button, input, select, textarea, summary, iframe, audio, video, [tabindex]';

/** `exit` is an element right behind the list, from which the browser's own Tab goes on. */
export function moveRowFocus(event: KeyboardEvent, scroller: HTMLElement, exit: HTMLElement | null): void {
  const { key, shiftKey, target } = event;
  if (event.defaultPrevented || !(target instanceof HTMLElement) || target.closest('[popover], .popover')) return;
  const row = target.closest<HTMLElement>(rowSelector);
  const focus = (next: HTMLElement | undefined) => {
    if (!next) return;
    event.preventDefault();
    next.focus({ preventScroll: true });
    if (key !== 'Tab') next.scrollIntoView({ block: 'nearest' });
  };
  const step = key === 'ArrowUp' ? -1 : key === 'ArrowDown' ? 1 : 0;
  const rows = () => [...scroller.querySelectorAll<HTMLElement>(rowSelector)];
  if (target === scroller && (step || (key === 'Tab' && !shiftKey))) {
    const { bottom } = scroller.getBoundingClientRect();
    focus(rows().findLast((one) => one.getBoundingClientRect().top < bottom));
  } else if (row && step && (target === row || target.closest('.message-actions'))) {
    const all = rows();
    focus(all[all.indexOf(row) + step]);
  } else if (row && key === 'Tab' && !hasStopBeside(target, row, shiftKey)) {
    if (shiftKey) focus(scroller);
    else exit?.focus({ preventScroll: true });
  }
}

/** A row that goes while it holds the focus leaves it to the list. */
export function useFocusHandOver(row: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = row.current;
    return () => {
      if (element?.contains(document.activeElement))
        element.closest<HTMLElement>('.message-scroller')?.focus({ preventScroll: true });
    };
  }, []);
}

function hasStopBeside(focused: HTMLElement, row: HTMLElement, backwards: boolean): boolean {
  const side = backwards ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  return [...row.querySelectorAll<HTMLElement>(controls)].some(
    (control) =>
      focused.compareDocumentPosition(control) & side &&
      control.tabIndex >= 0 &&
      !control.matches(':disabled, details:not([open]) > :not(summary) *') &&
      control.offsetParent !== null,
  );
}
