import { useLayoutEffect, useMemo, useRef, useState } from 'preact/hooks';
import type { Task } from '../../../../common/records/task.ts';
import { slotMinutes } from '../../../../common/tasks/line-items.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { hoursAndMinutes } from '../../../../common/time/durations.ts';
import { localInstant } from '../../../../common/time/local-time.ts';
import { Chip } from '../../controls/chip.tsx';
import { classes } from '../../controls/classes.ts';
import { closestTo } from '../../controls/listen.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { scheduleList } from '../../data/lists.ts';
import { mayCall } from '../../data/may-change.ts';
import { today } from '../../data/page-clock.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { updateTask } from '../actions/change-task.ts';
import { addTypedTasks } from '../page/input/add-typed-tasks.ts';
import { taskLines } from '../page/input/task-line.ts';
import { QuestDot } from '../quest-dot.tsx';
import { taskWho } from '../task-texts.ts';
import { rangeOf } from './calendar-entries.ts';
import type { Scope } from './chosen-date.ts';
import { DayItemMark } from './day-item-mark.tsx';
import { agentRuns, byStart, type DayItem, dayItems, itemColor, minuteOf, spanText } from './day-items.ts';
import { dayMinutes, dropStart, hourHeight, layoutLanes, minutesToPx, placeMarks } from './grid-geometry.ts';
import { openItem } from './open-item.ts';

const leadMinutes = 90;
const morning = 8 * 60;

const hours = Array.from({ length: 24 }, (_, hour) => (
  <div key={hour} class="hour">
    {hour > 0 && <small>{hoursAndMinutes(hour * 60)}</small>}
    <div data-slot={hour * 60} />
    <div data-slot={hour * 60 + 30} />
  </div>
));

const clickTolerancePx = 4;

export function DayGrid({ scope, date }: { scope: Scope; date: string }) {
  const scroller = useRef<HTMLElement>(null);
  const items = dayItems(date);
  const runs = useMemo(() => agentRuns(date), [date, scheduleList.items.value, pageTimeZone.value]);
  const allDay = items.filter((item) => item.allDay);
  const marks = [...items.filter(isMark), ...runs].sort(byStart);
  const tops = placeMarks(marks);
  const readOnly = date < today.value;
  const nowMinute = date === today.value ? minuteOf(pageNow(), rangeOf(date)) : undefined;
  useLayoutEffect(() => scroller.current?.scrollTo(0, minutesToPx((nowMinute ?? morning) - leadMinutes)), [date]);

  function placeAtSlot(event: MouseEvent): void {
    const slot = closestTo(event, '[data-slot]')?.dataset.slot;
    const line = taskLines[scope];
    if (slot === undefined || readOnly) return;
    if (line.text.value.trim()) void addTypedTasks(line, localInstant(date, Number(slot), pageTimeZone.value));
    else line.field.current?.focus();
  }

  return (
    <>
      {allDay.length > 0 && (
        <div class="all-day line wrap">
          <small>Without a time</small>
          {allDay.map((item) => (
            <Chip key={item.id} style={itemColor(item)} onClick={() => openItem(item)}>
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
      onClick={() => openItem(item)}
    >
      {kind === 'done' ? <DayItemMark kind={kind} size={12} /> : <QuestDot questId={task?.parentId} />}
      <span class="ellipsis">{name}</span>
    </button>
  );
}

interface BlockProps {
  item: DayItem;
  lane: number;
  lanes: number;
  date: string;
  readOnly: boolean;
}

function CalendarBlock({ item, lane, lanes, date, readOnly }: BlockProps) {
  const { task, kind, title } = item;
  const press = useRef<{ y: number }>(undefined);
  const dragged = useRef(false);
  /** Where it is drawn while it is dragged, and until the runtime has answered. */
  const [movedTo, setMovedTo] = useState<number>();
  const start = movedTo ?? item.start;
  const time = spanText({ ...item, start, end: Math.min(dayMinutes, item.end + start - item.start) });
  const height = Math.max(18, minutesToPx(item.end - item.start) - 2);
  const movable = kind === 'todo' && task && !readOnly && mayCall(task, 'tasks.update at');

  function onPointerDown(event: PointerEvent & { currentTarget: HTMLElement }): void {
    dragged.current = false;
    if (!movable || event.button !== 0 || movedTo !== undefined) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    press.current = { y: event.clientY };
  }

  function onPointerMove({ clientY }: PointerEvent): void {
    const dy = clientY - (press.current?.y ?? clientY);
    if (!press.current || (!dragged.current && Math.abs(dy) <= clickTolerancePx)) return;
    dragged.current = true;
    setMovedTo(dropStart(item, dy));
  }

  async function release(clientY?: number): Promise<void> {
    if (!press.current) return;
    const to = dragged.current && clientY !== undefined ? dropStart(item, clientY - press.current.y) : item.start;
    press.current = undefined;
    if (task && to !== item.start) await moveCalendarBlock(task, date, item.start, to);
    setMovedTo(undefined);
  }

  return (
    <button
      type="button"
      class={classes('entry', kind, height < 34 && 'low', movable && 'movable', movedTo !== undefined && 'moving')}
      style={{
        ...itemColor(item),
        top: `${minutesToPx(start) + 1}px`,
        height: `${height}px`,
        left: `calc(${(100 * lane) / lanes}% + 2px)`,
        width: `calc(${100 / lanes}% - 4px)`,
      }}
      title={`${time} ${title}`}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={({ clientY }) => release(clientY)}
      onPointerCancel={() => release()}
      onTouchStart={(event) => movable && event.stopPropagation()}
      onClick={({ detail }) => (detail === 0 || !dragged.current) && openItem(item)}
    >
      <DayItemMark kind={kind} size={12} />
      <time>{time}</time>
      <span class="ellipsis">{title}</span>
    </button>
  );
}

/** A task that began on an earlier day moves by as much as its block. */
function moveCalendarBlock(task: Task, date: string, from: number, to: number) {
  const zone = pageTimeZone.peek();
  const earlier = from === 0 ? rangeOf(date).from - (task.at ?? 0) : 0;
  const time = { at: localInstant(date, to, zone) - earlier, minutes: task.minutes ?? slotMinutes };
  return updateTask(task, time, 'Could not move it', task.rev);
}
