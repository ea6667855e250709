import { toldApart } from '../../../common/named.ts';
import type { CalendarSourceView } from '../../../common/records/calendar-source.ts';
import { isOpenTask } from '../../../common/tasks/task-state.ts';
import { Switch } from '../controls/choices/switch.tsx';
import { classes } from '../controls/classes.ts';
import { useList } from '../controls/hooks/use-list.ts';
import { ListHeading, ListRow } from '../controls/layout/list-row.tsx';
import { memo } from '../controls/memo.ts';
import { type MenuSection, sectionOf } from '../controls/menus/menu-sections.ts';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { setSourceVisible } from '../data/calendar/set-source-visible.ts';
import { sourceKind } from '../data/calendar/source-kind.ts';
import { currentChatId } from '../data/chats/chat-store.ts';
import { calendarSourceList } from '../data/lists.ts';
import { allTasksRead, taskRecords } from '../data/tasks/task-store.ts';
import { canCall } from '../foundation/link/session.ts';
import { goTo } from '../foundation/routes/router.ts';
import { taskMenu } from './actions/task-menu.ts';
import { askManager, connectCalendarPrompt, reconnectCalendarPrompt } from './ask-manager.ts';
import { otherOnly, questLines } from './board/task-board.ts';
import { partsOf } from './board/task-parts.ts';
import { calendarColor, shownSources } from './calendar/shown-appointments.ts';
import { openTask } from './open-task.ts';
import { QuestDot } from './quest-dot.tsx';
import { SomeRows } from './some-rows.tsx';
import { isPersonTask } from './task-rules.ts';
import './quest-nav.css';

const statusTexts = { ok: '', error: 'Sync failed', reconnect: 'Needs a new sign-in', syncing: 'Syncing…' };

export function QuestNav() {
  const aiOnly = questLines('aiOnly');
  const toggleOther = () => {
    otherOnly.value = !otherOnly.value;
    if (currentChatId.value) goTo.tasks();
  };
  return (
    <nav class="quest-nav" aria-label="Quests">
      <ListHeading>With you</ListHeading>
      <SomeRows ids={questLines('withYou')} Row={QuestItem} />
      <ListRow lead={<QuestDot />} label="Other" aria-pressed={otherOnly.value} onClick={toggleOther}>
        {allTasksRead.value && <span class="count">{questLines('other').length}</span>}
      </ListRow>
      {aiOnly.length > 0 && <ListHeading>AI only</ListHeading>}
      <SomeRows ids={aiOnly} Row={QuestItem} />
      {canCall('calendar.list') && <CalendarSources />}
    </nav>
  );
}

/** It counts the person's open parts, or without any, all open parts. */
const QuestItem = memo(({ id }: { id: string }) => {
  const quest = taskRecords.get(id);
  const open = partsOf(id).filter(isOpenTask);
  const mine = open.filter(isPersonTask).length;
  return (
    <ListRow
      lead={<QuestDot questId={id} />}
      label={quest?.title}
      current={currentChatId.value === id}
      onClick={() => openTask(id)}
      {...useContextMenu(() => (quest ? taskMenu(quest) : []))}
    >
      <span class={classes('count', mine > 0 && 'mine')}>{mine || open.length}</span>
    </ListRow>
  );
});

const connectCalendar = () => askManager(connectCalendarPrompt);

function CalendarSources() {
  useList(calendarSourceList);
  const sources = shownSources.value;
  const names = toldApart(sources, ({ label }) => label, [sourceKind]);
  return (
    <section {...useContextMenu(() => sourceMenu())}>
      {sources.length > 0 && <ListHeading>Calendars</ListHeading>}
      {sources.map((source, index) => (
        <CalendarSourceItem key={source.id} source={source} name={names[index] ?? source.label} />
      ))}
      <ListRow icon="plus" label="Connect a calendar…" onClick={connectCalendar} />
    </section>
  );
}

function CalendarSourceItem({ source, name }: { source: CalendarSourceView; name: string }) {
  const { status, visible } = source;
  return (
    <div class="calendar-source" {...useContextMenu(() => sourceMenu(source))}>
      <i class="quest-dot" style={calendarColor(source)} />
      <span class="grow">
        <span class="ellipsis">{name}</span>
        {statusTexts[status] && <small class="ellipsis">{statusTexts[status]}</small>}
      </span>
      <Switch
        label={`Show ${name}`}
        checked={visible}
        disabled={!canCall('calendar.updateSource')}
        onChange={(shown) => setSourceVisible(source, shown)}
      />
    </div>
  );
}

function sourceMenu(source?: CalendarSourceView): MenuSection[] {
  const broken = source && (source.status === 'reconnect' || source.status === 'error');
  return [
    sectionOf([
      broken && { label: 'Reconnect…', onSelect: () => askManager(reconnectCalendarPrompt(source)) },
      { label: 'Connect a calendar…', onSelect: connectCalendar },
    ]),
  ];
}
