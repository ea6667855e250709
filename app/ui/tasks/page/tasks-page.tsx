import { useEffect, useRef } from 'preact/hooks';
import { Chip } from '../../controls/chip.tsx';
import { classes } from '../../controls/classes.ts';
import { useFileDrop } from '../../controls/hooks/use-file-drop.ts';
import { useWidth } from '../../controls/hooks/use-width.ts';
import { together } from '../../controls/listen.ts';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { attachFiles } from '../../conversation/chat-view/composer/attach-files.ts';
import { calendarSourceList, scheduleList } from '../../data/lists.ts';
import { today } from '../../data/page-clock.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { canCall } from '../../foundation/link/session.ts';
import { route } from '../../foundation/routes/router.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';
import { taskMenu } from '../actions/task-menu.ts';
import { useLatelyFinished } from '../board/load-finished.ts';
import { otherOnly, questLines } from '../board/task-board.ts';
import { DayList, NextUp } from '../calendar/agenda.tsx';
import { CalendarSection } from '../calendar/calendar-section.tsx';
import { chosenDate, dateStates, type Scope } from '../calendar/chosen-date.ts';
import { DayStrip } from '../calendar/day-strip.tsx';
import { openTask } from '../open-task.ts';
import { QuestDot } from '../quest-dot.tsx';
import { SomeRows } from '../some-rows.tsx';
import { TaskInput } from './input/task-input.tsx';
import { taskLines } from './input/task-line.ts';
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
  const doneUnread = useLatelyFinished();
  // Anywhere on the page: a file that missed the field would replace the app.
  const drop = useFileDrop((files, on) => {
    const task = on?.closest<HTMLElement>('[data-task]')?.dataset.task;
    if (!task) return taskLines[scope].uploads.add(files);
    // It is about that one, and goes with what the person writes there.
    openTask(task);
    return attachFiles(task, files);
  });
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
          {showsList && (
            <ListColumn scope={scope} date={date} query={query} withChips={!onDesk} doneUnread={doneUnread} />
          )}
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
  doneUnread,
}: {
  scope: Scope;
  date: string;
  query: string;
  withChips: boolean;
  doneUnread: string | undefined;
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
        <TaskSections owner={owner} doneUnread={doneUnread} />
      ) : (
        <DayList scope={scope} date={date} />
      )}
    </section>
  );
}

function QuestChips() {
  const ids = questLines('withYou');
  const hasOther = questLines('other').length > 0 || otherOnly.value;
  if (ids.length === 0 && !hasOther) return null;
  return (
    <div class="line wrap quest-chips">
      <SomeRows ids={ids} Row={QuestChip} />
      {hasOther && (
        <Chip aria-pressed={otherOnly.value} onClick={() => (otherOnly.value = !otherOnly.value)}>
          Other
        </Chip>
      )}
    </div>
  );
}

function QuestChip({ id }: { id: string }) {
  const quest = taskRecords.get(id);
  return (
    <Chip onClick={() => openTask(id)} {...useContextMenu(() => (quest ? taskMenu(quest) : []))}>
      <QuestDot questId={id} /> {quest?.title}
    </Chip>
  );
}
