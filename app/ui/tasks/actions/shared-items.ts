import { humanId } from '../../../../common/ids.ts';
import { isRequest } from '../../../../common/records/is-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { canUndo } from '../../../../common/tasks/changes.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { offer, type RecordItem } from '../../data/may-change.ts';
import { seesAsColleague } from '../../data/owned.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { renameTask, undoTask } from './change-task.ts';
import { offerChange } from './todo-rules.ts';

// The items that the menus of to-dos and of other tasks have in common.

export function renameItem(task: Task): RecordItem | false {
  return offerChange(task, 'tasks.update title', { label: 'Rename…', onSelect: () => renameTask(task) });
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
