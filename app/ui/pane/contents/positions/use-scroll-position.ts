import type { RefObject } from 'preact';
import { useEffect } from 'preact/hooks';
import { clamp } from '../../../../../common/clamp.ts';
import { listen, together } from '../../../controls/listen.ts';
import { latestPosition, onTabPosition, reportPosition, startPositions } from './tab-positions.ts';

type Extent = Pick<HTMLElement, 'scrollTop' | 'scrollHeight' | 'clientHeight'>;

/** How long the scrolling that this page did itself may take to be told of. */
export const ownEventsMs = 300;
/** Whoever moves it here has it for so long. */
export const personsMs = 1000;
const boxes = 'textarea, .pane-scroller, .pane-rows';

/** What scrolls in the pane follows the place where the same tab is read elsewhere, and tells its own. */
export function useScrollPosition(tab: string, pane: RefObject<HTMLElement | null>): void {
  useEffect(() => (pane.current && startPositions() ? followScrolling(tab, pane.current) : undefined), [tab]);
}

function followScrolling(tab: string, pane: HTMLElement): () => void {
  const boxNow = () => pane.querySelector<HTMLElement>(boxes);
  let [target, ownUntil, movedAt] = [0, 0, Number.NEGATIVE_INFINITY];
  /** Until the person scrolls, the box keeps its place while its content comes. */
  let isFollowing = true;

  function apply(): void {
    const [box, position] = [boxNow(), latestPosition(tab)];
    if (!box || !position) return;
    const top = scrollTopFor(position.fraction, box);
    if (Math.abs(box.scrollTop - top) <= 1) return;
    [target, ownUntil] = [top, Date.now() + ownEventsMs];
    box.scrollTop = top;
  }

  function scrolled({ target: box }: Event): void {
    if (!(box instanceof HTMLElement) || box !== boxNow()) return;
    if (Date.now() < ownUntil && Math.abs(box.scrollTop - target) <= 1) return;
    movedAt = Date.now();
    isFollowing = false;
    reportPosition(tab, { fraction: scrollFractionOf(box) });
  }

  const content = new MutationObserver(() => isFollowing && apply());
  content.observe(pane, { childList: true, subtree: true });
  apply();
  return together(
    listen(pane, 'scroll', scrolled, { capture: true, passive: true }),
    onTabPosition(tab, () => {
      if (Date.now() - movedAt < personsMs) return;
      isFollowing = true;
      apply();
    }),
    () => content.disconnect(),
  );
}

export function scrollFractionOf({ scrollTop, scrollHeight, clientHeight }: Extent): number {
  const range = Math.max(0, scrollHeight - clientHeight);
  return range === 0 ? 0 : clamp(scrollTop / range, 0, 1);
}

export function scrollTopFor(fraction: number, { scrollHeight, clientHeight }: Omit<Extent, 'scrollTop'>): number {
  const range = Math.max(0, scrollHeight - clientHeight);
  return clamp(Math.round(fraction * range), 0, range);
}
