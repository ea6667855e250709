import { focusPlace } from '../../controls/focus-place.ts';
import { listen } from '../../controls/listen.ts';

const rows = 'li, article, .card, .task-row, [data-message-id]';
const headings = 'h1, h2, h3, h4';

/**
 * A control often goes with its press: "Done" takes its row away, and hanging up the call's panel. The browser would
 * then begin again at the top of the page. Here the next row gets the focus, or else the heading of the place. Views
 * that know better take it first.
 */
export function keepFocus(): void {
  /** The focused element and all around it. */
  let path = pathOf(document.activeElement);
  listen(document, 'focusin', ({ target }) => {
    path = pathOf(target);
  });
  // Whoever presses an empty place means it. A control that goes, or rests while it works, loses the focus too.
  listen(document, 'focusout', ({ target }) =>
    setTimeout(() => {
      if (target === path[0] && path[0]?.isConnected && !path[0].matches(':disabled, :focus')) path = [];
    }),
  );
  new MutationObserver((changes) => {
    if (document.activeElement !== document.body) return;
    const gone = path.findLastIndex((element) => !element.isConnected);
    const change = changes.find(({ removedNodes }) => [...removedNodes].some((node) => node === path[gone]));
    if (!change) return;
    const beside = [change.nextSibling, change.previousSibling];
    const around = path.slice(gone + 1);
    const take = () => document.activeElement === document.body && focusNear(beside, around);
    requestAnimationFrame(() => setTimeout(take));
  }).observe(document.body, { subtree: true, childList: true });
}

function focusNear(beside: readonly (Node | null)[], around: readonly Element[]): void {
  const isShown = (node?: Node | null) => node instanceof HTMLElement && node.checkVisibility() && !node.inert;
  const row = beside.find((node) => isShown(node) && (node as Element).matches(rows));
  const places = [
    ...around.filter((element) => element.closest('main, aside, dialog')),
    document.querySelector('main'),
  ];
  const heading = places.map((place) => place?.querySelector(headings)).find(isShown);
  const place = row ?? heading;
  if (place instanceof HTMLElement) focusPlace(place);
}

function pathOf(element: EventTarget | null): Element[] {
  const path: Element[] = [];
  for (let at = element; at instanceof Element; at = at.parentElement) path.push(at);
  return path;
}
