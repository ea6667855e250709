import { isOpenTask } from '../../../common/tasks/task-state.ts';
import { classes } from '../controls/classes.ts';
import { ListHeading, ListRow } from '../controls/layout/list-row.tsx';
import { memo } from '../controls/memo.ts';
import { useContextMenu } from '../controls/menus/use-context-menu.ts';
import { currentChatId } from '../data/chats/chat-store.ts';
import { allTasksRead, taskRecords } from '../data/tasks/task-store.ts';
import { canCall } from '../foundation/link/session.ts';
import { goTo } from '../foundation/routes/router.ts';
import { taskMenu } from './actions/task-menu.ts';
import { otherOnly, questLines } from './board/task-board.ts';
import { partsOf } from './board/task-parts.ts';
import { CalendarList } from './calendar/calendar-list.tsx';
import { openTask } from './open-task.ts';
import { QuestDot } from './quest-dot.tsx';
import { SomeRows } from './some-rows.tsx';
import { isPersonTask } from './task-rules.ts';
import './quest-nav.css';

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
      {canCall('calendar.list') && <CalendarList />}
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
