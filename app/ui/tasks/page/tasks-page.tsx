import { useEffect, useRef } from 'preact/hooks';
import { classes } from '../../controls/classes.ts';
import { useFileDrop } from '../../controls/hooks/use-file-drop.ts';
import { useWidth } from '../../controls/hooks/use-width.ts';
import { together } from '../../controls/listen.ts';
import { calendarSourceList, scheduleList } from '../../data/lists.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { canCall } from '../../foundation/link/session.ts';
import { route } from '../../foundation/routes/router.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';
import { useLatelyFinished } from '../board/load-finished.ts';
import { today } from '../board/page-clock.ts';
import { DayList, NextUp } from '../calendar/agenda.tsx';
import { CalendarSection } from '../calendar/calendar-section.tsx';
import type { Scope } from '../calendar/date-state.ts';
import { chosenDate, dateStates } from '../calendar/date-state.ts';
import { DayStrip } from '../calendar/day-strip.tsx';
import { TaskInput } from './input/task-input.tsx';
import { taskLines } from './input/task-line.ts';
import { QuestChips } from './quest-chips.tsx';
import { TaskSearchResults, taskSearch, taskSearchBox } from './task-search.tsx';
import { TaskSections } from './task-sections.tsx';
import './tasks-page.css';

const wideFromPx = 720;

export function TasksPage({ scope = 'main' }: { scope?: Scope }) {
  const page = useRef<HTMLDivElement>(null);
  const onDesk = scope === 'main' && !compactLayout.value;
  const wide = (useWidth(page) ?? wideFromPx) >= wideFromPx && onDesk;
  const { narrowView, wideSpan } = dateStates[scope];
  const date = chosenDate(scope);
  const query = scope === 'main' ? taskSearch.value.query.trim() : '';
  const showsList = wide || query !== '' || narrowView.value === 'list';
  const strip = <DayStrip scope={scope} wide={wide} />;
  useEffect(() => together(scheduleList.hold(), calendarSourceList.hold()), []);
  useLatelyFinished();
  // Anywhere on the page: a file that missed the field would replace the app.
  const drop = useFileDrop((files) => taskLines[scope].uploads.add(files));
  const takesFiles = canCall('tasks.addLine') && canCall('files.upload') && date >= today.value;
  return (
    <>
      {onDesk && <FrameHeader title={strip} search={taskSearchBox()} />}
      <div
        class={classes('tasks-page', wide && 'wide', drop.over && 'drop-target')}
        ref={page}
        {...(takesFiles && drop.handlers)}
      >
        {!onDesk && <div class="toolbar">{strip}</div>}
        <div class="desk">
          {showsList && <ListColumn scope={scope} date={date} query={query} withChips={!onDesk} />}
          {(wide || !showsList) && (
            <CalendarSection scope={scope} date={date} span={wide ? wideSpan.value : 'day'} todayButton={!wide} />
          )}
        </div>
      </div>
    </>
  );
}

export function TasksPane() {
  return <TasksPage scope="pane" />;
}

function ListColumn({
  scope,
  date,
  query,
  withChips,
}: {
  scope: Scope;
  date: string;
  query: string;
  withChips: boolean;
}) {
  const owner = scope === 'main' && route.value.view === 'tasks' ? route.value.owner : undefined;
  const isToday = date === today.value;
  return (
    <section class="task-list" aria-label="Tasks">
      {isToday && !query && <NextUp />}
      {date >= today.value && <TaskInput scope={scope} />}
      {withChips && <QuestChips />}
      {query ? (
        <TaskSearchResults query={query} />
      ) : isToday ? (
        <TaskSections owner={owner} />
      ) : (
        <DayList scope={scope} date={date} />
      )}
    </section>
  );
}
