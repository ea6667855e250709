import { classes } from '../../controls/classes.ts';
import { Card } from '../../controls/layout/card.tsx';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { pageTimeZone } from '../../data/calendar/calendar-window.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { MoreButton } from '../actions/more-button.tsx';
import { taskMenu } from '../actions/task-menu.ts';
import { decliningId } from '../actions/todo-rules.ts';
import { pageNow } from '../board/page-clock.ts';
import { isAskedIn } from '../task-rules.ts';
import { taskTimeText } from '../task-texts.ts';
import { TodoBrowser } from './todo-browser.tsx';
import { TodoTools } from './todo-tools.tsx';

/** One of the person's to-dos at the start of its room, with what answers it. */
export function TodoCard({ task }: { task: TaskRecord }) {
  const time = taskTimeText(task, pageNow(), pageTimeZone.value);
  const menu = useContextMenu(() => taskMenu(task));
  // A decline is written in the details, and a question that the room's lines hold is answered there.
  const answerable = decliningId.value !== task.id && !isAskedIn(task, task.id);
  return (
    <Card>
      <div class="line" {...menu}>
        <b class="grow">{task.title}</b>
        {time && <small class={classes(time.late && 'toned tone-error')}>{time.text}</small>}
        <MoreButton task={task} />
      </div>
      {answerable ? <TodoTools task={task} /> : <TodoBrowser task={task} />}
    </Card>
  );
}
