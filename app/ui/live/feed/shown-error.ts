import { useEffect, useState } from 'preact/hooks';
import { rpc } from '../../foundation/link/rpc.ts';
import { lostText } from '../../foundation/link/rpc-error.ts';
import type { LiveView } from './live-view-feed.ts';

const delayMs = 5000;

/** Nothing for a lost link, which the page's frame shows already: the last picture stays. */
export function shownError({ state, error }: LiveView<{ error?: string }>): string | undefined {
  if (!rpc.isOpen) return undefined;
  return (error === lostText ? null : error) ?? state?.error;
}

/** An error once it has stood for a while. */
export function useDelayedError(error: string | undefined): string | undefined {
  const [isOld, setOld] = useState(false);
  const isThere = error !== undefined;
  useEffect(() => {
    setOld(false);
    if (!isThere) return undefined;
    const timer = setTimeout(() => setOld(true), delayMs);
    return () => clearTimeout(timer);
  }, [isThere]);
  return isThere && isOld ? error : undefined;
}
