import { Card } from '../../controls/layout/card.tsx';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import type { TaskRecord } from '../../data/tasks/task-records.ts';
import { chatPanel } from '../../foundation/page-signals.ts';
import { MoreButton } from '../actions/more-button.tsx';
import { taskMenu } from '../actions/task-menu.ts';
import { decliningId } from '../actions/todo-rules.ts';
import { TaskControls } from '../task-fields.tsx';
import { isAskedIn } from '../task-rules.ts';
import { ChecklistSection } from '../thread/checklist-section.tsx';
import { TodoBrowser } from './todo-browser.tsx';
import { TodoTools } from './todo-tools.tsx';

interface TodoCardProps {
  task: TaskRecord;
  /** The line below says the title. */
  untitled: boolean;
}

/** One of the person's to-dos at the start of its room, with what answers it. */
export function TodoCard({ task, untitled }: TodoCardProps) {
  const menu = useContextMenu(() => taskMenu(task));
  // A decline is written in the details, and a question that the room's lines hold is answered there.
  const answerable = decliningId.value !== task.id && !isAskedIn(task, task.id);
  return (
    <Card>
      <div class="line" {...menu}>
        {!untitled && <b class="grow">{task.title}</b>}
        <TaskControls task={task} />
        {untitled && <span class="grow" />}
        <MoreButton task={task} />
      </div>
      {chatPanel.value !== 'details' && <ChecklistSection task={task} />}
      {answerable ? <TodoTools task={task} /> : <TodoBrowser task={task} />}
    </Card>
  );
}
