import type { ComponentChildren } from 'preact';
import type { Changeable, PlainField, Wording } from '../../../common/methods/task-fields.ts';
import type { Task } from '../../../common/records/task.ts';
import { offer, type RecordItem } from '../data/may-change.ts';
import { renameTask, updateTask } from './actions/change-task.ts';
import { offerChange, todoActionsFor } from './actions/todo-rules.ts';
import { TimeChip } from './thread/time-chip.tsx';

interface TaskMark {
  /** One sign, which stands before the title in the task's row, in the colour of a warning. Without one the row shows the text. */
  sign?: string;
  /** What it means: in the details, and as the sign's tooltip. */
  text: string;
}

interface Marked {
  /** In the task's row and its details. */
  mark(task: Task): TaskMark | undefined;
}

interface ByItem {
  /** In the task's menu: `offerChange` shows it to whoever may change the task. */
  item(task: Task): RecordItem | false;
}

interface ByControl {
  /** In its details, and on its card. */
  control(props: { task: Task }): ComponentChildren;
}

/** How the page shows what people may change in a task, and where they do: its row, menu and details follow. */
const fields: Record<PlainField, Marked & (ByItem | ByControl)> &
  Record<Wording, ByItem | 'in its chat'> &
  Record<Exclude<Changeable, PlainField | Wording>, ByControl | 'with the time'> = {
  priority: {
    mark: ({ priority }) => (priority > 0 ? { sign: '!', text: 'Important' } : undefined),
    item: (task) =>
      task.kind !== 'quest' &&
      todoActionsFor(task).mark &&
      offer(task, 'tasks.update priority', {
        label: 'Important',
        checked: task.priority > 0,
        onSelect: () => updateTask(task, { priority: task.priority > 0 ? 0 : 1 }, 'Could not change it'),
      }),
  },
  title: {
    item: (task) => offerChange(task, 'tasks.update title', { label: 'Rename…', onSelect: () => renameTask(task) }),
  },
  at: { control: TimeChip },
  minutes: 'with the time',
  notes: 'in its chat',
  doneWhen: 'in its chat',
};

const shown: readonly Partial<Marked & ByItem & ByControl>[] = Object.values(fields).filter(
  (field) => typeof field !== 'string',
);

export function marksOfTask(task: Task): TaskMark[] {
  return shown.flatMap(({ mark }) => mark?.(task) ?? []);
}

export function changeItems(task: Task): (RecordItem | false)[] {
  return shown.map(({ item }) => item?.(task) ?? false);
}

export function TaskControls({ task }: { task: Task }) {
  return shown.map(({ control: Control }, index) => Control && <Control key={index} task={task} />);
}
