import type { Task } from '../../../../common/records/task.ts';
import { isOpenTask, isPaused } from '../../../../common/tasks/task-state.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { offer, type RecordMenu } from '../../data/may-change.ts';
import { isPersonTask } from '../task-rules.ts';
import { closeTask, deleteTask, updateTask } from './change-task.ts';
import { giveTargets } from './give-targets.ts';
import { changeItems, openInChatItem, undoItem } from './shared-items.ts';
import { todoMenu } from './todo-menu.ts';
import { hasDoneAction, offerChange } from './todo-rules.ts';

export function taskMenu(task: Task): RecordMenu {
  return isPersonTask(task) && task.kind !== 'quest' ? todoMenu(task) : taskActionsMenu(task);
}

function taskActionsMenu(task: Task): RecordMenu {
  const open = isOpenTask(task);
  const reopen = (failureTitle: string) => () => updateTask(task, { status: 'open' }, failureTitle);
  return [
    sectionOf([openInChatItem(task), ...changeItems(task), undoItem(task)]),
    ...giveTargets(task),
    sectionOf([
      isPaused(task) && offerChange(task, 'tasks.update', { label: 'Resume', onSelect: reopen('Could not resume') }),
      hasDoneAction(task) && offer(task, 'tasks.finish', { label: 'Done', onSelect: () => closeTask(task, 'done') }),
      !open && offerChange(task, 'tasks.update', { label: 'Reopen', onSelect: reopen('Could not reopen') }),
      open && offerChange(task, 'tasks.finish', { label: 'Drop', onSelect: () => closeTask(task, 'dropped') }),
      offer(task, 'tasks.delete', { label: 'Delete', danger: true, onSelect: () => deleteTask(task) }),
    ]),
  ];
}
