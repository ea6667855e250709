import type { shownText } from './shown-text.ts';

/**
 * Waits in the page until a text shows or is gone, or, without either, until anything changes. False when the time is
 * over or the wait was called off under its id.
 */
export function waitForText(
  { text, gone, ms, id }: { text: string; gone: string; ms: number; id: number },
  shownIn: typeof shownText,
): Promise<boolean> {
  const wanted = (text || gone).toLowerCase();
  const holds = () => {
    if (wanted === '' || !document.body) return false;
    return shownIn(document).toLowerCase().includes(wanted) === (text !== '');
  };
  if (holds()) return Promise.resolve(true);

  const page = window as unknown as { __otPageWaits?: Record<number, () => void> };
  page.__otPageWaits ??= {};
  const waits = page.__otPageWaits;
  return new Promise((resolve) => {
    const end = (met: boolean) => {
      observer.disconnect();
      clearTimeout(timer);
      clearInterval(inFrames);
      delete waits[id];
      resolve(met);
    };
    const observer = new MutationObserver(() => {
      if (!wanted || holds()) end(true);
    });
    const timer = setTimeout(end, ms, false);
    // What changes in a frame is not told here.
    const inFrames = setInterval(() => {
      if (document.querySelector('iframe') && holds()) end(true);
    }, 500);
    waits[id] = () => end(false);
    observer.observe(document, { childList: true, subtree: true, characterData: true, attributes: wanted !== '' });
  });
}

export function stopWaiting(id: number): void {
  (window as unknown as { __otPageWaits?: Record<number, () => void> }).__otPageWaits?.[id]?.();
}
