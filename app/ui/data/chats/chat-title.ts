import { chatTitleFor } from '../../../../common/chats/chat-title.ts';
import { humanId } from '../../../../common/ids.ts';
import { authorName } from '../organisation.ts';
import { taskRecords } from '../tasks/task-store.ts';
import { activeMembers } from './chat-members.ts';
import type { Chat } from './chat-store.ts';

export function chatTitle(chat: Chat): string {
  const taskTitle = chat.task && (taskRecords.get(chat.id)?.title || chat.title || 'Task');
  return chatTitleFor(chat, activeMembers(chat), humanId, authorName, taskTitle) || 'Untitled chat';
}
