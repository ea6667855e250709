import type { Task } from '../../../../common/records/task.ts';
import { isPaused } from '../../../../common/tasks/task-state.ts';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { mayCall } from '../../data/may-change.ts';
import { isOpenTask } from '../../data/tasks/task-records.ts';
import { isPersonTask } from '../task-rules.ts';
import { closeTask, deleteTask, updateTask } from './change-task.ts';
import { giveTargets } from './give-targets.ts';
import { openInChatItem, renameItem, undoItem } from './shared-items.ts';
import { todoMenu } from './todo-menu.ts';
import { hasDoneAction, mayChange } from './todo-rules.ts';

export function taskMenu(task: Task): MenuSection[] {
  return isPersonTask(task) && task.kind !== 'quest' ? todoMenu(task) : taskActionsMenu(task);
}

function taskActionsMenu(task: Task): MenuSection[] {
  const open = isOpenTask(task);
  const reopen = (failureTitle: string) => () => updateTask(task, { status: 'open' }, failureTitle);
  const changed = task.ledger.changes?.some(({ undone }) => !undone);
  return [
    sectionOf([openInChatItem(task), renameItem(task), changed && undoItem(task)]),
    ...giveTargets(task),
    sectionOf([
      isPaused(task) && mayChange(task) && { label: 'Resume', onSelect: reopen('Could not resume') },
      hasDoneAction(task) && { label: 'Done', onSelect: () => closeTask(task, 'done') },
      !open && mayChange(task) && { label: 'Reopen', onSelect: reopen('Could not reopen') },
      open && mayChange(task, 'tasks.finish') && { label: 'Drop', onSelect: () => closeTask(task, 'dropped') },
      mayCall(task, 'tasks.delete') && { label: 'Delete', danger: true, onSelect: () => deleteTask(task) },
    ]),
  ];
}
