import { useRef, useState } from 'preact/hooks';
import type { Task } from '../../../../common/records/task.ts';
import { slotMinutes } from '../../../../common/tasks/line-items.ts';
import { localInstant } from '../../../../common/time/local-time.ts';
import { classes } from '../../controls/classes.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { mayCall } from '../../data/may-change.ts';
import { updateTask } from '../actions/change-task.ts';
import { rangeOf } from './calendar-entries.ts';
import { DayItemMark } from './day-item-mark.tsx';
import type { DayItem } from './day-items.ts';
import { itemColor, spanText } from './day-items.ts';
import { dayMinutes, dropStart, minutesToPx } from './grid-geometry.ts';
import { openItem, opens } from './open-item.ts';

interface BlockProps {
  item: DayItem;
  lane: number;
  lanes: number;
  date: string;
  readOnly: boolean;
}

const clickTolerancePx = 4;

export function CalendarBlock({ item, lane, lanes, date, readOnly }: BlockProps) {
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
      disabled={!opens(item)}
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
