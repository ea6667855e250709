import './pull-to-refresh.css';
import { useEffect, useState } from 'preact/hooks';
import { together } from '../../controls/listen.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { loadAll } from '../../data/load/load-all.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { followTouch } from './follow-touch.ts';
import { fullPx, isFullPull, slackPx } from './gestures.ts';

const longestMs = 4000;

/** A pull at the top of a list reads everything again, or tries at once for a link that is down. */
export function PullToRefresh({ screen }: { screen: { current: HTMLElement | null } }) {
  const [pull, setPull] = useState(0);
  const [refreshing, setRefreshing] = useState(false);

  useEffect(() => {
    if (refreshing) return refresh(() => setRefreshing(false));
    if (!screen.current) return undefined;
    return followTouch(screen.current, (under) => {
      if (under.some(keepsPulls)) return undefined;
      return {
        move: ({ dy }) => setPull(dy),
        end(move) {
          setPull(0);
          setRefreshing(move !== undefined && isFullPull(move));
        },
      };
    });
  }, [refreshing]);

  if (!refreshing && pull <= slackPx) return null;
  return (
    <div class="pull-to-refresh" style={{ opacity: refreshing ? 1 : Math.min(1, pull / fullPx) }}>
      <Spinner size={16} />
    </div>
  );
}

function refresh(done: () => void): () => void {
  if (rpc.isOpen) void loadAll().then(done);
  else rpc.wake();
  const timer = setTimeout(done, longestMs);
  return together(rpc.onOpen(done), () => clearTimeout(timer));
}

function keepsPulls(element: Element): boolean {
  return (
    element.matches('.no-pull') || element.scrollTop > 0 || /^(none|pan-x)$/.test(getComputedStyle(element).touchAction)
  );
}
