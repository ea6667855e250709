import { countOf } from '../../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { classes } from '../../../controls/classes.ts';
import { listen, together } from '../../../controls/listen.ts';
import { useNow } from '../../../controls/use-now.ts';
import { usageList } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { findAccount } from '../accounts/account-actions.ts';
import { PlanUsageBadge } from './plan-usage-badge.tsx';
import './plan-usage-stack.css';
import { useEffect, useRef, useState } from 'preact/hooks';

const refreshEveryMs = 30 * secondMs;

/** A badge for each plan. */
export function PlanUsageStack() {
  const box = useRef<HTMLFieldSetElement>(null);
  const refreshedAt = useRef(Date.now());
  const [more, setMore] = useState('');
  const now = useNow(refreshEveryMs);
  const entries = usageList.value.filter(({ accountId }) => findAccount(accountId)?.state !== 'error');
  const next = entries.find(({ active }) => !active);

  function refresh(): void {
    if (document.hidden || Date.now() - refreshedAt.current < refreshEveryMs) return;
    refreshedAt.current = Date.now();
    rpc.call('usage.list', { refresh: true }).then(
      (fresh) => (usageList.value = fresh),
      () => {},
    );
  }

  function measure(): void {
    const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = box.current ?? {};
    setMore(classes(scrollTop > 0 && 'above', scrollTop + clientHeight < scrollHeight - 1 && 'below'));
  }

  useEffect(measure, [entries.length]);
  useEffect(
    () =>
      together(
        listen(window, 'focus', refresh),
        listen(document, 'visibilitychange', refresh),
        listen(window, 'resize', measure),
      ),
    [],
  );

  if (entries.length === 0) return null;
  return (
    <fieldset
      ref={box}
      class="usage-stack"
      aria-label={countOf(entries.length, 'plan')}
      data-more={more}
      onScroll={measure}
    >
      {entries.map((entry) => (
        <PlanUsageBadge
          key={entry.accountId}
          entry={entry}
          next={entry.active ? next : undefined}
          now={now}
          onOpen={refresh}
        />
      ))}
    </fieldset>
  );
}
