import { Button } from '../../controls/button.tsx';
import { today } from '../board/page-clock.ts';
import type { Scope } from './date-state.ts';
import { jumpToDate } from './date-state.ts';
import { dayAndMonth, longDate, weekStart } from './dates.ts';
import { DayGrid } from './day-grid.tsx';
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
  return (
    <section class="calendar" aria-label="Calendar">
      <header class="line">
        <h3 class="grow">{week ? `Week of ${dayAndMonth(weekStart(date))}` : longDate(date)}</h3>
        <small>{week ? '✓ = done' : 'Logbook before now'}</small>
        {todayButton && date !== today.value && <Button onClick={() => jumpToDate(scope)}>Today</Button>}
      </header>
      {week ? <WeekView first={weekStart(date)} /> : <DayGrid scope={scope} date={date} />}
    </section>
  );
}
