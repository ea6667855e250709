import { focusPlace } from '../../../controls/focus-place.ts';

// The list is a short stop on the way to the composer: Tab goes from one question that waits to the next, and to the
// last row in view, each time through the controls of the row. The arrow keys go from row to row.

const rowSelector = '[data-message-id], .message-column > .ask-card';
const controls = 'a[href], button, input, select, textarea, summary, iframe, audio, video, [tabindex]';
/** These need no arrow keys themselves. */
const plainControls = 'a[href], button:not([role]), summary';

/** `exit` is an element right behind the list, from which the browser's own Tab goes on. */
export function moveRowFocus(event: KeyboardEvent, scroller: HTMLElement, exit: HTMLElement | null): void {
  const { key, shiftKey, target } = event;
  if (event.defaultPrevented || !(target instanceof HTMLElement) || target.closest('[popover], .popover')) return;
  const row = target.closest<HTMLElement>(rowSelector);
  const focus = (next: HTMLElement | undefined) => {
    if (!next) return;
    event.preventDefault();
    focusPlace(next);
    if (key !== 'Tab' || isWaiting(next)) next.scrollIntoView({ block: 'nearest' });
  };
  const step = key === 'ArrowUp' ? -1 : key === 'ArrowDown' ? 1 : 0;
  const rows = [...scroller.querySelectorAll<HTMLElement>(rowSelector)];
  const { bottom } = scroller.getBoundingClientRect();
  const lastInView = rows.findLast((one) => one.getBoundingClientRect().top < bottom);
  const at = row ? rows.indexOf(row) : -1;
  if (target === scroller && step) focus(lastInView);
  else if (target === scroller && key === 'Tab' && !shiftKey) focus(rows.find(isWaiting) ?? lastInView);
  else if (row && step && (target === row || target.matches(plainControls))) focus(rows[at + step]);
  else if (row && key === 'Tab' && !hasStopBeside(target, row, shiftKey)) {
    const ahead = (one: HTMLElement) => isWaiting(one) || (one === lastInView && isWaiting(row));
    if (shiftKey) focus(rows.slice(0, at).findLast(isWaiting) ?? scroller);
    else if (rows.slice(at + 1).some(ahead)) focus(rows.slice(at + 1).find(ahead));
    else exit?.focus({ preventScroll: true });
  }
}

/** It holds a question that the person can answer. */
function isWaiting(row: HTMLElement): boolean {
  return row.matches('.ask-card') || row.querySelector('.ask-frame fieldset:enabled') !== null;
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
