import { useMemo } from 'preact/hooks';
import type { CalendarEntry, TimeSpan } from '../../../../common/records/calendar-entry.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { addDays } from '../../../../common/time/local-time.ts';
import { Button } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { ListRow } from '../../controls/layout/list-row.tsx';
import { useAppointments } from '../../data/calendar/appointments.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import { scheduleList } from '../../data/lists.ts';
import { today, todayRange } from '../../data/page-clock.ts';
import { pageNow } from '../../foundation/minute-clock.ts';
import { questOf } from '../board/task-parts.ts';
import { loadingNotice } from '../page/task-section.tsx';
import { QuestDot } from '../quest-dot.tsx';
import { taskWho, timePhrase } from '../task-texts.ts';
import { entriesIn, type TaskEntry, useDays } from './calendar-entries.ts';
import type { Scope } from './chosen-date.ts';
import { jumpToDate } from './chosen-date.ts';
import { calendarHead } from './dates.ts';
import { DayItemMark } from './day-item-mark.tsx';
import type { DayItem } from './day-items.ts';
import { agentRuns, byStart, dayItems, itemColor, spanText } from './day-items.ts';
import { nextLines } from './next-lines.ts';
import { openItem } from './open-item.ts';
import { shownAppointments, unreadDaysNote, untitled } from './shown-appointments.ts';
import './agenda.css';

export function NextUp() {
  const [now, zone, range] = [pageNow(), pageTimeZone.value, todayRange.value];
  useAppointments(today.value);
  const todos = entriesIn(range).filter(
    ({ task, startAt }) => isOpenTask(task) && (startAt !== range.from || task.minutes),
  );
  const appointments = shownAppointments(today.value).filter(({ allDay }) => !allDay);
  const lines = nextLines<NextLine>([...appointments.map(asLine), ...todos], now);
  if (lines.length === 0) return null;
  return (
    <section class="agenda" aria-label="Next">
      {lines.map(({ task, entry, startAt, endAt }) => {
        const title = task?.title ?? (entry?.title || untitled);
        const begun = startAt <= now;
        const when = begun ? `now · until ${timePhrase(endAt, now, zone)}` : timePhrase(startAt, now, zone);
        const time = <time class={classes(begun && 'toned tone-info')}>{when}</time>;
        return (
          <ListRow
            key={task?.id ?? entry?.id}
            lead={time}
            label={title}
            title={`${when} ${title}`}
            onClick={() => openItem({ task, entry })}
          />
        );
      })}
    </section>
  );
}

type NextLine = TimeSpan & Partial<Pick<TaskEntry, 'task'>> & Pick<DayItem, 'entry'>;

function asLine(entry: CalendarEntry): NextLine {
  return { startAt: entry.startAt, endAt: entry.endAt, entry };
}

export function DayList({ scope, date }: { scope: Scope; date: string }) {
  const runs = useMemo(() => agentRuns(date), [date, scheduleList.items.value, pageTimeZone.value]);
  const items = [...dayItems(date), ...runs].sort(byStart);
  const past = date < today.value;
  const beyond = unreadDaysNote(date);
  const near = { [addDays(today.value, 1)]: 'Tomorrow', [addDays(today.value, -1)]: 'Yesterday' }[date];
  const head = presentTexts([near, calendarHead(date)]).join(' · ');
  const { loading, missing } = useDays(date);
  return (
    <section class="agenda" aria-label={head}>
      <div class="line head">
        <h3 class="grow">
          {head}{' '}
          {items.length > 0 && (
            <span class="count">
              {items.length}
              {past && ' · Read only'}
            </span>
          )}
        </h3>
        <Button onClick={() => jumpToDate(scope)}>Today</Button>
      </div>
      {items.map((item) => (
        <DayLine key={item.id} item={item} />
      ))}
      {missing && <p class="nothing">{missing}</p>}
      {items.length === 0 && !missing && (
        <p class="nothing">
          {loadingNotice() ?? (loading ? 'Loading…' : past ? 'Nothing was on this day.' : 'Nothing on this day yet.')}
        </p>
      )}
      {beyond && <p class="nothing">{beyond}.</p>}
    </section>
  );
}

function DayLine({ item }: { item: DayItem }) {
  const { task, who } = item;
  const quest = task && questOf(task);
  const words = presentTexts([quest?.title, who && taskWho(who)]).join(' · ');
  return (
    <ListRow
      lead={
        <span class="line">
          <time>{item.allDay ? item.kind === 'event' && 'All day' : spanText(item)}</time>
          <DayItemMark kind={item.kind} />
        </span>
      }
      label={item.title}
      hint={
        words && (
          <>
            {quest && <QuestDot style={itemColor(item)} />} {words}
          </>
        )
      }
      onClick={() => openItem(item)}
    />
  );
}
