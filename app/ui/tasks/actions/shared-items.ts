import type { Task } from '../../../../common/records/task.ts';
import type { MenuItem } from '../../controls/menus/menu-sections.ts';
import { showMessage } from '../../conversation/show-message.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { renameTask, undoTask } from './change-task.ts';
import { mayChange } from './todo-rules.ts';

// The items that the menus of to-dos and of other tasks have in common.

export function renameItem(task: Task): MenuItem | false {
  return mayChange(task) && { label: 'Rename…', onSelect: () => renameTask(task) };
}

export function undoItem(task: Task): MenuItem | false {
  return mayChange(task, 'tasks.undo') && { label: 'Undo last change', onSelect: () => undoTask(task) };
}

export function openInChatItem({ conversationId = '', messageId }: Task): MenuItem | false {
  const open = () => (messageId ? showMessage(conversationId, messageId) : goTo.chat(conversationId));
  return chatsById.has(conversationId) && { label: 'Open in chat', onSelect: open };
}
