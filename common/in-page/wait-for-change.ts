interface PageWaits {
  __otPageWaits?: Record<number, () => void>;
}

/** Waits in the page until anything changes there. False when the time is over or the wait was called off under its id. */
export function waitForChange({
  ms,
  id,
  attributes,
}: {
  ms: number;
  id: number;
  attributes: boolean;
}): Promise<boolean> {
  const page = window as PageWaits;
  page.__otPageWaits ??= {};
  const waits = page.__otPageWaits;
  return new Promise((resolve) => {
    const end = (changed: boolean) => {
      observer.disconnect();
      clearTimeout(timer);
      delete waits[id];
      resolve(changed);
    };
    const observer = new MutationObserver(() => end(true));
    const timer = setTimeout(end, ms, false);
    waits[id] = () => end(false);
    observer.observe(document, { childList: true, subtree: true, characterData: true, attributes });
  });
}

export function stopWaiting(id: number): void {
  (window as PageWaits).__otPageWaits?.[id]?.();
}
