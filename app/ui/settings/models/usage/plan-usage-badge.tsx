import { useRef, useState } from 'preact/hooks';
import type { UsageSummary } from '../../../../../common/records/account.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { classes } from '../../../controls/classes.ts';
import { Popover } from '../../../controls/layers/popover.tsx';
import { ProgressRing } from '../../../controls/progress-ring.tsx';
import { coarsePointer, compactLayout } from '../../../foundation/layout.ts';
import { resetText } from '../accounts/limit-readings.ts';
import { planName } from '../accounts/plans.ts';
import { WindowMeter } from '../accounts/window-meter.tsx';
import { badgeReading, planTitle } from './badge-reading.ts';

const closeAfterMs = 150;

interface CardProps {
  entry: UsageSummary;
  /** The plan that takes over from this one. */
  next?: UsageSummary;
  now: number;
}

export function PlanUsageBadge({ onOpen, ...card }: CardProps & { onOpen(): void }) {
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
