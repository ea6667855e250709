import { useEffect, useState } from 'preact/hooks';
import { parseDurationMs } from '../../../../../common/blocks/values/duration.ts';
import { dayMs, hourMs, minuteMs, weekMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import { Icon } from '../../../controls/icon.tsx';
import { usePopover } from '../../../controls/layers/use-popover.ts';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { Menu } from '../../../controls/menus/menu.tsx';
import { fullTime, relativeTime, runTimeLabel, shortTime } from '../../../controls/time-texts.ts';
import { settingsValue } from '../../../data/settings.ts';
import { snoozePresets } from '../../../data/tasks/snooze.ts';
import type { WidgetProps } from './widget.ts';

const repeatWords = { daily: 'Daily', weekdays: 'Weekdays', weekly: 'Weekly' };

export function TimerWidget({ block: { label, at, duration, repeat }, submit, snooze, busy }: WidgetProps<'timer'>) {
  const { button, popover } = usePopover();
  const time = Date.parse(at?.match(/^\d{4}-\d\d-\d\d.*/)?.[0] ?? '');
  const length = !at && duration ? parseDurationMs(duration) : undefined;
  const now = useCountdown(time);
  // Words such as "tomorrow 9:00" meant the day they were written on, so they stand as they are.
  const when = Number.isNaN(time) ? at : timerTimeText(time, now);
  const facts = [when, length && countdownText(length), repeat && repeatWords[repeat]].filter(Boolean);
  const choices = snoozePresets(now, settingsValue.value?.day.workStart).map(({ label }, place) => ({
    label,
    icon: 'clock' as const,
    onSelect: () => snooze?.(snoozePresets(Date.now(), settingsValue.value?.day.workStart)[place]?.until ?? 0),
  }));
  return (
    <div class="line wrap">
      <Icon name="clock" size={20} />
      <div class="other">
        <InlineMarkdown text={label} class="question" />
        <small title={Number.isNaN(time) ? undefined : fullTime(time)}>{facts.join(' · ')}</small>
      </div>
      <Button variant="primary" busy={busy} onClick={() => submit({ event: 'done' })}>
        Done
      </Button>
      {snooze && (
        <Button disabled={busy} {...button}>
          Snooze
        </Button>
      )}
      <Menu {...popover} label="Snooze" width={200} sections={[{ items: choices }]} />
    </div>
  );
}

/** Renders again each second of the last minute, else each minute, until the time is a minute past. */
function useCountdown(time: number): number {
  const [, tick] = useState(0);
  const now = Date.now();
  useEffect(() => {
    const left = time - now;
    if (!(left >= -minuteMs)) return undefined;
    const wait =
      left > 0 && left <= minuteMs
        ? 1000
        : Math.min(minuteMs - (now % minuteMs), left > 0 ? left - minuteMs : minuteMs);
    const timer = setTimeout(() => tick(Date.now()), wait);
    return () => clearTimeout(timer);
  });
  return now;
}

function timerTimeText(time: number, now: number): string {
  const left = time - now;
  if (Math.abs(left) >= weekMs) return shortTime(time, now);
  if (left <= 0) return `${shortTime(time, now)} · ${relativeTime(time, now)}`;
  const unit = left <= minuteMs ? 1000 : left < dayMs ? minuteMs : hourMs;
  return `${runTimeLabel(time, now)} · in ${countdownText(Math.round(left / unit) * unit)}`;
}

function countdownText(ms: number): string {
  const seconds = Math.round(ms / 1000);
  const parts = {
    d: seconds / 86_400,
    h: (seconds / 3600) % 24,
    min: (seconds / 60) % 60,
    s: seconds < 3600 ? seconds % 60 : 0,
  };
  return (
    Object.entries(parts)
      .flatMap(([unit, count]) => (count >= 1 ? `${Math.floor(count)} ${unit}` : []))
      .join(' ') || '0 s'
  );
}
