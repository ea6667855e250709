import { presentTexts } from '../../../../common/text/present-texts.ts';
import { weekdayNames } from '../../../../common/time/format-time.ts';
import { weekdayOf } from '../../../../common/time/local-time.ts';
import { today } from '../../data/page-clock.ts';
import { useDays } from './calendar-entries.ts';
import { datesFrom, dayNumber } from './dates.ts';
import type { DayItem } from './day-items.ts';
import { byStart, dayItems, itemColor, spanText } from './day-items.ts';
import { canOpen, openItem } from './open-item.ts';

export function WeekView({ first }: { first: string }) {
  useDays(first, 7);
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
        {weekdayNames[weekdayOf(date)]} <b>{dayNumber(date)}</b>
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
      disabled={!canOpen(item)}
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
