import type { TaskStatus } from '../../../../common/records/task.ts';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import type { IconName } from '../../controls/icon-names.ts';
import { Spinner } from '../../controls/spinner.tsx';
import { linePreview } from '../../data/lines/line-preview.ts';
import { attentionMoment, humanTodos } from '../../data/tasks/task-store.ts';
import { useTask } from '../../data/tasks/use-task.ts';
import { openTask } from '../open-task.ts';
import { taskChipStates, taskStateForPerson } from './task-state-for-person.ts';
import './task-chip.css';

const glyphIcons: Partial<Record<TaskStatus, IconName>> = { done: 'check', dropped: 'x', waiting: 'clock' };

/** Within running text, an id that names no task stays the text it is. */
export function TaskChip({ id, text, card }: { id: string; text: string; card?: boolean }) {
  const task = useTask(id);
  if (!task && !card) return <>{text}</>;
  if (!task)
    return (
      <span class={classes('task-chip as-card', task === null ? 'gone' : 'pending')}>
        <span class="ellipsis">{linePreview(text, 120) || 'Task'}</span>
        {task === null && <small>Removed</small>}
      </span>
    );
  const state = taskStateForPerson(task, humanTodos.value, attentionMoment.value);
  return (
    <button
      type="button"
      class={classes('task-chip touch-target', state, card && 'as-card')}
      title="Open the task"
      aria-busy={task.running}
      onClick={() => openTask(task.id)}
    >
      <TaskGlyph status={task.status} running={task.running} size={14} />
      <span class="ellipsis">{task.title}</span>
      <small>{taskChipStates[state]}</small>
    </button>
  );
}

export function TaskGlyph(props: { status: TaskStatus; running?: boolean; size?: number; label?: string }) {
  const { status, running, size = 18, label = running ? 'Working now' : taskChipStates[status] } = props;
  if (running) return <Spinner size={size - 2} label={label} />;
  const icon = glyphIcons[status];
  const style = { width: `${size}px`, height: `${size}px` };
  return (
    <span class="task-glyph" data-status={status} role="img" aria-label={label} title={label} style={style}>
      {icon && <Icon name={icon} size={Math.max(9, Math.round(size * 0.6))} />}
    </span>
  );
}
