import { useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { hoursAndMinutes } from '../../../../common/time/durations.ts';
import { localInstant } from '../../../../common/time/local-time.ts';
import { Chip } from '../../controls/chip.tsx';
import { classes } from '../../controls/classes.ts';
import { closestTo } from '../../controls/listen.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { scheduleList } from '../../data/lists.ts';
import { pageNow, today } from '../board/page-clock.ts';
import { giveTasks } from '../page/input/give-tasks.ts';
import { taskLines } from '../page/input/task-line.ts';
import { QuestDot } from '../quest-dot.tsx';
import { taskWho } from '../task-texts.ts';
import { CalendarBlock } from './calendar-block.tsx';
import { rangeOf, useDays } from './calendar-entries.ts';
import type { Scope } from './date-state.ts';
import { DayItemMark } from './day-item-mark.tsx';
import type { DayItem } from './day-items.ts';
import { agentRuns, byStart, dayItems, itemColor, minuteOf, spanText } from './day-items.ts';
import { hourHeight, layoutLanes, minutesToPx, placeMarks } from './grid-geometry.ts';
import { openItem, opens } from './open-item.ts';

const leadMinutes = 90;
const morning = 8 * 60;

const hours = Array.from({ length: 24 }, (_, hour) => (
  <div key={hour} class="hour">
    {hour > 0 && <small>{hoursAndMinutes(hour * 60)}</small>}
    <div data-slot={hour * 60} />
    <div data-slot={hour * 60 + 30} />
  </div>
));

export function DayGrid({ scope, date }: { scope: Scope; date: string }) {
  const scroller = useRef<HTMLElement>(null);
  const items = dayItems(date);
  const runs = useMemo(() => agentRuns(date), [date, scheduleList.items.value, pageTimeZone.value]);
  const allDay = items.filter((item) => item.allDay);
  const marks = [...items.filter(isMark), ...runs].sort(byStart);
  const tops = placeMarks(marks);
  const readOnly = date < today.value;
  const nowMinute = date === today.value ? minuteOf(pageNow(), rangeOf(date)) : undefined;
  useDays(date);
  useLayoutEffect(() => scroller.current?.scrollTo(0, minutesToPx((nowMinute ?? morning) - leadMinutes)), [date]);

  function placeAtSlot(event: MouseEvent): void {
    const slot = closestTo(event, '[data-slot]')?.dataset.slot;
    const line = taskLines[scope];
    if (slot === undefined || readOnly) return;
    if (line.text.value.trim()) void giveTasks(line, localInstant(date, Number(slot), pageTimeZone.value));
    else line.field.current?.focus();
  }

  return (
    <>
      {allDay.length > 0 && (
        <div class="all-day line wrap">
          <small>Without a time</small>
          {allDay.map((item) => (
            <Chip key={item.id} style={itemColor(item)} disabled={!opens(item)} onClick={() => openItem(item)}>
              <DayItemMark kind={item.kind} size={12} /> {item.title}
            </Chip>
          ))}
        </div>
      )}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it. */}
      <section class="day-grid" ref={scroller} aria-label="Hours" tabIndex={0}>
        {/* biome-ignore lint/a11y: with keys, the time is typed into the task. */}
        <div style={{ '--hour': `${hourHeight}px` }} onClick={placeAtSlot}>
          {hours}
          {nowMinute !== undefined && <div class="now" style={{ top: `${minutesToPx(nowMinute)}px` }} />}
          <div class={classes('blocks', marks.length > 0 && 'beside-marks')}>
            {layoutLanes(items.filter((item) => !isMark(item) && !item.allDay)).map((laid) => (
              <CalendarBlock key={laid.item.id} {...laid} date={date} readOnly={readOnly} />
            ))}
          </div>
          {marks.map((item, index) => (
            <DayMark key={item.id} item={item} top={tops[index] ?? 0} />
          ))}
        </div>
      </section>
    </>
  );
}

/** It has a time and no length, so it leaves the width to what takes up the day. */
function isMark({ kind }: DayItem): boolean {
  return kind === 'ai' || kind === 'done';
}

function DayMark({ item, top }: { item: DayItem; top: number }) {
  const { task, who, title, kind } = item;
  const name = who ? taskWho(who) : title;
  return (
    <button
      type="button"
      class={classes('day-mark', task?.status === 'done' && 'done')}
      style={{ top: `${top}px` }}
      title={`${spanText(item)} ${presentTexts([who && name, title]).join(' · ')}`}
      disabled={!opens(item)}
      onClick={() => openItem(item)}
    >
      {kind === 'done' ? <DayItemMark kind={kind} size={12} /> : <QuestDot questId={task?.parentId} />}
      <span class="ellipsis">{name}</span>
    </button>
  );
}
