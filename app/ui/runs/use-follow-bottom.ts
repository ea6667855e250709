import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { together } from '../controls/listen.ts';

const nearBottomPx = 24;

/** Keeps a scroller at its bottom as its first child grows, for as long as the reader is there. */
export function useFollowBottom(sticksAtFirst: boolean) {
  const scroller = useRef<HTMLDivElement>(null);
  const sticks = useRef(sticksAtFirst);
  const [away, setAway] = useState(false);

  function toBottom(): void {
    sticks.current = true;
    scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  }

  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element?.firstElementChild) return;
    const isNear = () => element.scrollHeight - element.scrollTop - element.clientHeight <= nearBottomPx;
    let lastTop = 0;
    const growth = new ResizeObserver(() => (sticks.current ? toBottom() : setAway(!isNear())));
    growth.observe(element.firstElementChild);

    const onScroll = () => {
      // The event of our own scroll may come when the next step has been added already: only a move up lets go.
      sticks.current = isNear() || (sticks.current && element.scrollTop >= lastTop);
      lastTop = element.scrollTop;
      setAway(!sticks.current);
    };
    // What the reader opens stays under their hand.
    const onClick = ({ target }: Event) => {
      if (target instanceof Element && target.closest('[aria-expanded=false]')) sticks.current = false;
    };
    element.addEventListener('scroll', onScroll, { passive: true });
    element.addEventListener('click', onClick, true);
    return together(
      () => growth.disconnect(),
      () => element.removeEventListener('scroll', onScroll),
      () => element.removeEventListener('click', onClick, true),
    );
  }, []);

  return { scroller, away, toBottom, letGo: () => (sticks.current = false) };
}
