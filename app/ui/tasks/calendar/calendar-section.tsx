import { addDays } from '../../../../common/time/local-time.ts';
import { Button } from '../../controls/button.tsx';
import { today } from '../../data/page-clock.ts';
import type { Scope } from './date-state.ts';
import { jumpToDate } from './date-state.ts';
import { calendarHead, weekStart } from './dates.ts';
import { DayGrid } from './day-grid.tsx';
import { unreadDaysNote } from './shown-appointments.ts';
import { WeekView } from './week-view.tsx';
import './calendar.css';

interface CalendarProps {
  scope: Scope;
  date: string;
  span: 'day' | 'week';
  todayButton: boolean;
}

export function CalendarSection({ scope, date, span, todayButton }: CalendarProps) {
  const week = span === 'week';
  const first = week ? weekStart(date) : date;
  const note = unreadDaysNote(first, week ? addDays(first, 6) : date);
  return (
    <section class="calendar" aria-label="Calendar">
      <header class="line">
        <h3 class="grow">{calendarHead(first, span)}</h3>
        <small>{week ? '✓ = done' : 'Before now: what was done'}</small>
        {todayButton && date !== today.value && <Button onClick={() => jumpToDate(scope)}>Today</Button>}
      </header>
      {note && <small class="unread-days">{note}</small>}
      {week ? <WeekView first={first} /> : <DayGrid scope={scope} date={date} />}
    </section>
  );
}
