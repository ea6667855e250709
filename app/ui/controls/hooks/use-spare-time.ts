import { useEffect, useState } from 'preact/hooks';

/** True once the browser has time for what can wait. */
export function useSpareTime(): boolean {
  const [hasTime, setHasTime] = useState(false);
  useEffect(() => {
    const go = () => setHasTime(true);
    if (window.requestIdleCallback) {
      const waiting = window.requestIdleCallback(go);
      return () => window.cancelIdleCallback(waiting);
    }
    // Safari does not say when it has time.
    const timer = setTimeout(go, 500);
    return () => clearTimeout(timer);
  }, []);
  return hasTime;
}
