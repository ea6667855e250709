import { desktopBridge, phoneHostPort } from '../../../foundation/hosts.ts';

/** Keeps the screen on, and ends all talk with the page. Gives what ends both. */
export function whileTalking(stopAll: () => void): () => void {
  const over = new AbortController();
  addEventListener('pagehide', stopAll, { signal: over.signal });
  // A browser in the background stops the microphone without a word.
  const onHide = () => document.hidden && stopAll();
  if (!desktopBridge && !phoneHostPort) document.addEventListener('visibilitychange', onHide, { signal: over.signal });
  void keepScreenOn(over.signal);
  return () => over.abort();
}

async function keepScreenOn(over: AbortSignal): Promise<void> {
  const lock = await (navigator.wakeLock as WakeLock | undefined)?.request('screen').catch(() => undefined);
  const release = () => void lock?.release().catch(() => {});
  if (over.aborted) release();
  else over.addEventListener('abort', release, { once: true });
}
