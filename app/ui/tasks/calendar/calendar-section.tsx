import { presentTexts } from '../../../../common/text/present-texts.ts';
import { addDays, weekdayOf } from '../../../../common/time/local-time.ts';
import { shortWeekdayNames, startOfWeek } from '../../../../common/time/week.ts';
import { Button } from '../../controls/button.tsx';
import { today } from '../../data/page-clock.ts';
import { useDays } from './calendar-entries.ts';
import { jumpToDate, type Scope } from './chosen-date.ts';
import { calendarHead, datesFrom, dayNumber } from './dates.ts';
import { DayGrid } from './day-grid.tsx';
import { byStart, type DayItem, dayItems, itemColor, spanText } from './day-items.ts';
import { openItem } from './open-item.ts';
import { unreadDaysNote } from './shown-appointments.ts';
import './calendar.css';

interface CalendarProps {
  scope: Scope;
  date: string;
  span: 'day' | 'week';
  todayButton: boolean;
}

export function CalendarSection({ scope, date, span, todayButton }: CalendarProps) {
  const week = span === 'week';
  const first = week ? startOfWeek(date) : date;
  const { missing } = useDays(first, week ? 7 : 1);
  const notes = presentTexts([missing, unreadDaysNote(first, week ? addDays(first, 6) : date)]);
  return (
    <section class="calendar" aria-label="Calendar">
      <header class="line">
        <h3 class="grow">{calendarHead(first, span)}</h3>
        <small>{week ? '✓ = done' : 'Before now: what was done'}</small>
        {todayButton && date !== today.value && <Button onClick={() => jumpToDate(scope)}>Today</Button>}
      </header>
      {notes.map((note) => (
        <small key={note} class="unread-days">
          {note}
        </small>
      ))}
      {week ? <WeekView first={first} /> : <DayGrid scope={scope} date={date} />}
    </section>
  );
}

function WeekView({ first }: { first: string }) {
  return (
    <div class="week">
      {datesFrom(first, 7).map((date) => (
        <WeekColumn key={date} date={date} />
      ))}
    </div>
  );
}

function WeekColumn({ date }: { date: string }) {
  const items = dayItems(date)
    .filter(({ kind }) => kind !== 'ai')
    .sort(byStart);
  return (
    <div>
      <h4 aria-current={date === today.value ? 'date' : undefined}>
        {shortWeekdayNames[weekdayOf(date)]} <b>{dayNumber(date)}</b>
      </h4>
      {items.map((item) => (
        <WeekItem key={item.id} item={item} />
      ))}
    </div>
  );
}

function WeekItem({ item }: { item: DayItem }) {
  const time = !item.allDay && spanText(item);
  return (
    <button
      type="button"
      class={`entry ${item.kind}`}
      style={itemColor(item)}
      title={presentTexts([time, item.title]).join(' ')}
      onClick={() => openItem(item)}
    >
      {time && <time>{time}</time>}
      <span dir="auto">
        {item.kind === 'done' && '✓ '}
        {item.title}
      </span>
    </button>
  );
}
