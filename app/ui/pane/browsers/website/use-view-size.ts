import type { RefObject } from 'preact';
import { useLayoutEffect } from 'preact/hooks';
import { sideTabFeed, sideViewSizes, viewSize } from '../../../live/feed/side-tab-feed.ts';

/** The PC lays the page out for the room that it has here. `keys` opens the keyboard of a touch screen. */
export function useViewSize(
  key: string,
  stage: RefObject<HTMLElement | null>,
  keys: RefObject<HTMLInputElement | null>,
): void {
  useLayoutEffect(() => {
    const box = stage.current;
    if (!box) return undefined;
    function measure({ clientWidth: width, clientHeight: height }: HTMLElement): void {
      if (width < 1 || height < 1) return;
      const size = viewSize({ width, height });
      const before = sideViewSizes.get(key);
      const isSameWidth = before?.width === size.width;
      // A keyboard that opens over the view must not squeeze the page.
      const isKeyboard = keys.current !== null && document.activeElement === keys.current;
      if (isSameWidth && (size.height === before.height || (isKeyboard && size.height < before.height))) return;
      sideViewSizes.set(key, size);
      sideTabFeed.refresh(key);
    }
    measure(box);
    const observer = new ResizeObserver(() => measure(box));
    observer.observe(box);
    return () => observer.disconnect();
  }, [key]);
}
