import './plan-usage-stack.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { engineAccounts } from '../../../../../common/models/accounts/account-order.ts';
import { engineKindOf } from '../../../../../common/models/providers.ts';
import type { UsageSummary } from '../../../../../common/records/account.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { classes } from '../../../controls/classes.ts';
import { Popover } from '../../../controls/layers/popover.tsx';
import { listen, together } from '../../../controls/listen.ts';
import { ProgressRing } from '../../../controls/progress-ring.tsx';
import { useNow } from '../../../controls/use-now.ts';
import { accountList, usageList } from '../../../data/models.ts';
import { coarsePointer, compactLayout } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { findAccount } from '../accounts/account-actions.ts';
import { percentLeft, resetsText, resetText, waitText } from '../accounts/limit-readings.ts';
import { planName } from '../accounts/plans.ts';
import { WindowMeter } from '../accounts/window-meter.tsx';

const refreshEveryMs = 30 * secondMs;
const closeAfterMs = 150;

/** A badge for each plan. */
export function PlanUsageStack() {
  const box = useRef<HTMLFieldSetElement>(null);
  const refreshedAt = useRef(Date.now());
  const [more, setMore] = useState('');
  const now = useNow(refreshEveryMs);
  const entries = usageList.value.filter(({ accountId }) => findAccount(accountId)?.state !== 'error');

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
          next={entry.active ? nextPlan(entry, entries, now) : undefined}
          now={now}
          onOpen={refresh}
        />
      ))}
    </fieldset>
  );
}

/** As the runtime goes on to it: of the same kind, and not used up. */
function nextPlan({ accountId, provider }: UsageSummary, entries: readonly UsageSummary[], now: number) {
  const engine = engineKindOf(provider);
  const usable = engine ? engineAccounts(accountList.value, engine, now) : [];
  return usable.flatMap(({ id }) => entries.find((entry) => entry.accountId === id && id !== accountId) ?? [])[0];
}

interface CardProps {
  entry: UsageSummary;
  /** The plan that takes over from this one. */
  next?: UsageSummary;
  now: number;
}

function PlanUsageBadge({ onOpen, ...card }: CardProps & { onOpen(): void }) {
  const { entry, now } = card;
  const anchor = useRef<HTMLDivElement>(null);
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [shown, setShown] = useState<'passing' | 'pinned'>();
  const { weekly, ring, wait, label } = badgeReading(entry, now);

  function enter(): void {
    clearTimeout(leaving.current);
    if (shown || coarsePointer.value) return;
    setShown('passing');
    onOpen();
  }

  function leave(): void {
    clearTimeout(leaving.current);
    leaving.current = setTimeout(() => setShown((how) => (how === 'pinned' ? how : undefined)), closeAfterMs);
  }

  function togglePin(): void {
    if (!shown) onOpen();
    setShown(shown !== 'pinned' ? 'pinned' : coarsePointer.value ? undefined : 'passing');
  }

  const hover = { onPointerEnter: enter, onPointerLeave: leave };
  return (
    // The card is anchored here, so that it leaves the focus on the button.
    <div ref={anchor} class={classes('usage-badge', entry.active && 'active', entry.limits?.stale && 'stale')}>
      <div aria-hidden="true">
        <ProgressRing value={ring ?? 0} size={28}>
          {wait}
        </ProgressRing>
        <b>{weekly === undefined ? '–' : `${weekly}%`}</b>
        <span class="ellipsis">{shortName(entry)}</span>
      </div>
      <button
        type="button"
        // On a phone the badges stand in the profile's menu.
        role={compactLayout.value ? 'menuitem' : undefined}
        aria-label={label}
        aria-expanded={shown !== undefined}
        onFocus={enter}
        onBlur={leave}
        onClick={togglePin}
        {...hover}
      />
      <Popover
        open={shown !== undefined}
        anchor={anchor.current}
        placement="right-end"
        width={280}
        label={planTitle(entry)}
        onClose={() => setShown(undefined)}
      >
        <div class="stack" {...hover}>
          <PlanUsageCard {...card} />
        </div>
      </Popover>
    </div>
  );
}

function PlanUsageCard({ entry, next, now }: CardProps) {
  const { windows = [], resets } = entry.limits ?? {};
  const reset = resetText(entry.limits, now);
  return (
    <>
      <h3>{planTitle(entry)}</h3>
      {reset && <p class="toned tone-warn">{reset}</p>}
      {windows.map((window) => (
        <WindowMeter key={window.name} window={window} now={now} withReset />
      ))}
      {windows.length === 0 && <small>Limits show once they have been read.</small>}
      {resets && resets.available > 0 && <small>{countOf(resets.available, 'banked reset')}</small>}
      {next && <small>Next: {planTitle(next)}</small>}
    </>
  );
}

function shortName({ provider, label, name = label }: UsageSummary): string {
  return planName(provider, name)?.replace(' plan', '') ?? name;
}

function planTitle({ provider, label }: UsageSummary): string {
  return planName(provider, label) ?? label;
}

/** What a plan's badge shows: the ring and the wait are those of the 5-hour window where there is one. */
function badgeReading(entry: UsageSummary, now: number) {
  const { limits, weeklyResetsAt, weeklyRemainingPercent } = entry;
  const weekRuns = weeklyRemainingPercent !== undefined && (weeklyResetsAt ?? Infinity) > now;
  const weekly = weekRuns ? Math.ceil(weeklyRemainingPercent) : undefined;
  const short = limits?.windows.find(({ name }) => name === '5h');
  const ring = short ? percentLeft(short, now) : weekly;
  const resetsAt = ring === undefined ? undefined : short ? short.resetsAt : weeklyResetsAt;
  const reset = resetsAt && resetsText(resetsAt, now);
  const shortLeft = ring === undefined ? '5-hour limit reset' : `${ring}% of the 5-hour limit left`;
  const label = [
    `${planTitle(entry)}: ${weekly === undefined ? 'weekly share unknown' : `${weekly}% weekly left`}`,
    ...(short ? [shortLeft, reset] : [reset && `no 5-hour limit, weekly ${reset}`]),
    resetText(limits, now),
    limits?.stale && 'stale reading',
  ];
  return {
    weekly,
    ring,
    wait: resetsAt ? waitText(resetsAt, now) : undefined,
    label: label.filter(Boolean).join(', '),
  };
}
