import { useState } from 'preact/hooks';
import { Button, IconButton } from '../../controls/button.tsx';
import { today } from '../board/page-clock.ts';
import { useDayMarks } from './calendar-entries.ts';
import type { Scope } from './date-state.ts';
import { chosenDate, jumpToDate } from './date-state.ts';
import { monthAndYear, monthGrid, monthStart, weekStart } from './dates.ts';
import { DayButton } from './day-button.tsx';

export function MonthPicker({ scope, onClose }: { scope: Scope; onClose(): void }) {
  const chosen = chosenDate(scope);
  const [month, setMonth] = useState(monthStart(chosen));
  useDayMarks(weekStart(month), 42);

  function choose(date: string): void {
    jumpToDate(scope, date);
    onClose();
  }

  return (
    <div class="month-picker">
      <div class="line">
        <h3 class="grow" aria-live="polite">
          {monthAndYear(month)}
        </h3>
        <IconButton
          icon="caret-left"
          size="small"
          label="Previous month"
          onClick={() => setMonth(monthStart(month, -1))}
        />
        <IconButton icon="caret-right" size="small" label="Next month" onClick={() => setMonth(monthStart(month, 1))} />
        <IconButton icon="x" size="small" label="Close" onClick={onClose} />
      </div>
      <div class="days">
        {['Mo', 'Tu', 'We', 'Th', 'Fr', 'Sa', 'Su'].map((day) => (
          <small key={day}>{day}</small>
        ))}
        {monthGrid(month).map((date) => (
          <DayButton
            key={date}
            date={date}
            chosen={date === chosen}
            outside={monthStart(date) !== month}
            onChoose={choose}
          />
        ))}
      </div>
      <Button variant="ghost" onClick={() => choose(today.value)}>
        Today
      </Button>
    </div>
  );
}
