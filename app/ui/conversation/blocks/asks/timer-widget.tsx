import { parseDurationMs } from '../../../../../common/blocks/values/duration.ts';
import { todoRepeats } from '../../../../../common/tasks/todo-repeat.ts';
import { dayMs, hourMs, lengthText, minuteMs, weekMs } from '../../../../../common/time/durations.ts';
import { Button } from '../../../controls/button.tsx';
import { Icon } from '../../../controls/icon.tsx';
import { usePopover } from '../../../controls/layers/use-popover.ts';
import { InlineMarkdown } from '../../../controls/markdown/markdown-view.tsx';
import { Menu } from '../../../controls/menus/menu.tsx';
import { fullTime, relativeTime, runTimeLabel, shortTime } from '../../../controls/time-texts.ts';
import { settingsValue } from '../../../data/settings.ts';
import { snoozePresets } from '../../../data/tasks/snooze.ts';
import { useCountdownNow } from '../../schedules/countdown.ts';
import type { WidgetProps } from './widget.ts';

export function TimerWidget({ block: { label, at, duration, repeat }, submit, snooze, busy }: WidgetProps<'timer'>) {
  const { button, popover } = usePopover();
  const time = Date.parse(at?.match(/^\d{4}-\d\d-\d\d.*/)?.[0] ?? '');
  const length = !at && duration ? parseDurationMs(duration) : undefined;
  const now = useCountdownNow(time);
  // Words such as "tomorrow 9:00" meant the day they were written on, so they stand as they are.
  const when = Number.isNaN(time) ? at : timerTimeText(time, now);
  const facts = [when, length && lengthText(length, { inDays: true }), repeat && todoRepeats[repeat]?.name].filter(
    Boolean,
  );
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
      <div class="line">
        <Button variant="primary" busy={busy} onClick={() => submit({ event: 'done' })}>
          Done
        </Button>
        {snooze && (
          <Button disabled={busy} {...button}>
            Snooze
          </Button>
        )}
      </div>
      <Menu {...popover} label="Snooze" width={200} sections={[{ items: choices }]} />
    </div>
  );
}

function timerTimeText(time: number, now: number): string {
  const left = time - now;
  if (Math.abs(left) >= weekMs) return shortTime(time, now);
  if (left <= 0) return `${shortTime(time, now)} · ${relativeTime(time, now)}`;
  const unit = left <= minuteMs ? 1000 : left < dayMs ? minuteMs : hourMs;
  return `${runTimeLabel(time, now)} · in ${lengthText(Math.round(left / unit) * unit, { inDays: true })}`;
}
