/** Tells at most every 150 ms that the document changed, while somebody waits for it. Runs in the page. */
export function reportChanges(tell: () => void): (on: boolean) => boolean {
  const pauseMs = 150;
  let observer: MutationObserver | undefined;
  let last = Number.NEGATIVE_INFINITY;
  let due: ReturnType<typeof setTimeout> | undefined;
  const send = () => {
    due = undefined;
    last = performance.now();
    tell();
  };
  const changed = () => {
    if (due !== undefined) return;
    if (performance.now() - last >= pauseMs) send();
    else due = setTimeout(send, pauseMs);
  };
  return (on) => {
    if (on === (observer !== undefined)) return on;
    observer?.disconnect();
    observer = on ? new MutationObserver(changed) : undefined;
    observer?.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
    return on;
  };
}
