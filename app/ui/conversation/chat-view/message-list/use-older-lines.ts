import { useRef, useState } from 'preact/hooks';
import { linesLoaded, loadOlderLines, shownLines, startShown } from '../../../data/lines/lines-store.ts';
import type { LineWindow } from './line-window.ts';

/** Brings older lines into the window: those already loaded first, then the next page of history. */
export function useOlderLines(chatId: string, shown: LineWindow): { fetching: boolean; bringOlder(): Promise<void> } {
  const [, rerender] = useState({});
  const fetching = useRef(false);

  async function bringOlder(): Promise<void> {
    if (fetching.current) return;
    if (shown.hidesSomeOf(shownLines(chatId))) {
      shown.grow();
      return rerender({});
    }
    if (startShown(chatId) || !linesLoaded(chatId)) return;
    fetching.current = true;
    rerender({});
    // After a failure the view stays as it is, and the next approach to the top tries again.
    shown.grow(await loadOlderLines(chatId).catch(() => 0));
    fetching.current = false;
    rerender({});
  }

  return { fetching: fetching.current, bringOlder };
}
