import { humanId } from '../../../../common/ids.ts';
import type { Changeable } from '../../../../common/methods/task-fields.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { canUndo } from '../../../../common/tasks/changes.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { offer, type RecordItem } from '../../data/may-change.ts';
import { seesAsColleague } from '../../data/owned.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { renameTask, undoTask, updateTask } from './change-task.ts';
import { offerChange, todoActionsFor } from './todo-rules.ts';

// The items that the menus of to-dos and of other tasks have in common.

/** Where people change what they may: by an item of the menu, or elsewhere. */
const changes: Record<Changeable, 'in its details' | 'in its chat' | ((task: Task) => RecordItem | false)> = {
  priority: (task) =>
    task.kind !== 'quest' &&
    todoActionsFor(task).mark &&
    offer(task, 'tasks.update priority', {
      label: 'Important',
      checked: task.priority > 0,
      onSelect: () => updateTask(task, { priority: task.priority > 0 ? 0 : 1 }, 'Could not change it'),
    }),
  title: (task) => offerChange(task, 'tasks.update title', { label: 'Rename…', onSelect: () => renameTask(task) }),
  at: 'in its details',
  minutes: 'in its details',
  notes: 'in its chat',
  doneWhen: 'in its chat',
};

export function changeItems(task: Task): (RecordItem | false)[] {
  return Object.values(changes).map((item) => typeof item !== 'string' && item(task));
}

/** Colleagues take back only what they did. */
export function undoItem(task: Task): RecordItem | false {
  return (
    canUndo(task, Date.now(), seesAsColleague(task) ? humanId : undefined) &&
    offerChange(task, 'tasks.undo', {
      label: isRequest(task) ? 'Take the permission back' : 'Undo last change',
      description: isRequest(task) ? 'Agents ask again. What was done by it stays.' : undefined,
      onSelect: () => undoTask(task),
    })
  );
}

export function openInChatItem(task: Task): RecordItem | false {
  const { conversationId = '', messageId } = task;
  const open = () => (messageId ? showMessage(conversationId, messageId) : goTo.chat(conversationId));
  return chatsById.has(conversationId) && offer(task, 'reads', { label: 'Open in chat', onSelect: open });
}
