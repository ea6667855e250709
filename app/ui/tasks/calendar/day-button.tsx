import { computed } from '@preact/signals';
import { useMemo } from 'preact/hooks';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { weekdayNames } from '../../../../common/time/format-time.ts';
import { weekdayOf } from '../../../../common/time/local-time.ts';
import { classes } from '../../controls/classes.ts';
import { today } from '../board/page-clock.ts';
import { isBusyDay } from './calendar-entries.ts';
import { dayNumber, longDate } from './dates.ts';
import './day-button.css';

interface DayButtonProps {
  date: string;
  chosen: boolean;
  /** It belongs to a neighbouring month. */
  outside?: boolean;
  onChoose(date: string): void;
  /** The weekday's letter stands above the number. */
  lettered?: boolean;
}

export function DayButton({ date, chosen, outside, onChoose, lettered }: DayButtonProps) {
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
