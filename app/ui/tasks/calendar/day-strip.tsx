import { computed } from '@preact/signals';
import { useMemo, useRef, useState } from 'preact/hooks';
import { clamp } from '../../../../common/clamp.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { addDays, weekdayOf } from '../../../../common/time/local-time.ts';
import { startOfWeek, weekdayNames, weekdays } from '../../../../common/time/week.ts';
import { Button, IconButton } from '../../controls/button.tsx';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { classes } from '../../controls/classes.ts';
import { useWidth } from '../../controls/hooks/use-width.ts';
import { Icon } from '../../controls/icon.tsx';
import { Popover, returnFocus } from '../../controls/layers/popover.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { today } from '../../data/page-clock.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { isBusyDay, useDayMarks } from './calendar-entries.ts';
import { chooseDate, chosenDate, dateStates, jumpToDate, type Scope } from './chosen-date.ts';
import { datesFrom, dayNumber, longDate, monthAndYear, monthGrid, monthName, monthStart } from './dates.ts';
import './day-button.css';
import './day-strip.css';

const spans = [
  { value: 'day', label: 'Day' },
  { value: 'week', label: 'Week' },
] as const;
const views = [
  { value: 'list', label: 'Tasks', icon: 'list-checks' },
  { value: 'calendar', label: 'Calendar', icon: 'calendar-blank' },
] as const;

export function DayStrip({ scope, wide }: { scope: Scope; wide: boolean }) {
  const { stripStart, wideSpan, narrowView } = dateStates[scope];
  const strip = useRef<HTMLDivElement>(null);
  const { button, popover } = usePopover('dialog');
  const width = useWidth(strip);
  const [dayPx, restPx] = compactLayout.value ? [36, 204] : [36, 260];
  const count = width ? clamp(Math.floor((width - restPx) / dayPx), 1, 7) : 5;
  const date = chosenDate(scope);
  const first = stripStart.value ?? (count === 7 ? startOfWeek(date) : addDays(date, -Math.floor((count - 1) / 2)));
  const turn = (pages: number) => () => (stripStart.value = addDays(first, pages * count));
  useDayMarks(first, count);

  function choose(day: string): void {
    stripStart.value = first;
    chooseDate(scope, day);
  }

  return (
    <div class="day-strip" ref={strip}>
      <IconButton icon="caret-left" size="small" label="Earlier days" onClick={turn(-1)} />
      {datesFrom(first, count).map((day) => (
        <DayButton key={day} date={day} chosen={day === date} onChoose={choose} lettered />
      ))}
      <IconButton icon="caret-right" size="small" label="Later days" onClick={turn(1)} />
      <Button variant="ghost" class="month" title={`${longDate(date)} · choose a day`} {...button}>
        {wide ? monthName(date) : monthName(date).slice(0, 3)}
        <Icon name="caret-down" size={12} />
      </Button>
      {wide ? (
        <Segmented label="Show" options={spans} value={wideSpan.value} onChange={(span) => (wideSpan.value = span)} />
      ) : (
        <Segmented
          label="Show"
          options={views}
          value={narrowView.value}
          onChange={(view) => (narrowView.value = view)}
        />
      )}
      <Popover label="Choose a day" placement="bottom-end" {...popover}>
        <MonthPicker
          scope={scope}
          onClose={() => {
            popover.onClose();
            returnFocus(popover);
          }}
        />
      </Popover>
    </div>
  );
}

function MonthPicker({ scope, onClose }: { scope: Scope; onClose(): void }) {
  const chosen = chosenDate(scope);
  const [month, setMonth] = useState(monthStart(chosen));
  useDayMarks(startOfWeek(month), 42);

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
        {weekdays.map((day) => (
          <small key={day}>{weekdayNames[day]?.slice(0, 2)}</small>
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

interface DayButtonProps {
  date: string;
  chosen: boolean;
  /** It belongs to a neighbouring month. */
  outside?: boolean;
  onChoose(date: string): void;
  /** The weekday's letter stands above the number. */
  lettered?: boolean;
}

function DayButton({ date, chosen, outside, onChoose, lettered }: DayButtonProps) {
  const busy = useMemo(() => computed(() => isBusyDay(date)), [date]).value;
  const isToday = date === today.value;
  return (
    <button
      type="button"
      class={classes('day-button touch-target', busy && 'busy', (outside ?? date < today.value) && 'pale')}
      aria-label={presentTexts([longDate(date), isToday && 'today', busy && 'busy']).join(', ')}
      aria-pressed={chosen}
      aria-current={isToday ? 'date' : undefined}
      title={longDate(date)}
      onClick={() => onChoose(date)}
    >
      {lettered && <span data-letter={weekdayNames[weekdayOf(date)]?.[0]} />}
      <b>{dayNumber(date)}</b>
      <i />
    </button>
  );
}
