import { writeClipboard } from '../../../../../controls/clipboard.ts';
import { confirmDialog } from '../../../../../controls/layers/ask.ts';
import { runOrNotify, showToast } from '../../../../../controls/notices/toasts.ts';
import { agentMembers } from '../../../../../data/chats/chat-members.ts';
import { chatsById } from '../../../../../data/chats/chat-store.ts';
import type { Line } from '../../../../../data/lines/line.ts';
import { isOwnLine } from '../../../../../data/lines/line.ts';
import { rpc } from '../../../../../foundation/link/rpc.ts';
import { canCall } from '../../../../../foundation/link/session.ts';
import { showTaskAdded } from '../../../../../tasks/task-added-toast.ts';

export function isOwnFinalText(line: Line): boolean {
  return isOwnLine(line) && line.kind === 'text' && line.state === 'final';
}

export function canEditMessage(line: Line): boolean {
  return isOwnFinalText(line) && line.body.trim() !== '' && canCall('messages.edit');
}

export function canDeleteMessage(line: Line): boolean {
  return isOwnFinalText(line) && canCall('messages.delete');
}

export function canRemember(line: Line): boolean {
  return isOwnFinalText(line) && line.body.trim() !== '' && canCall('references.remember');
}

export async function deleteMessage({ id, conversationId }: Line): Promise<void> {
  const chat = chatsById.peek(conversationId);
  const told =
    chat && agentMembers(chat).length === 0 ? '' : ' Agents that already read it are told that it was deleted.';
  const confirmed = await confirmDialog({
    title: 'Delete message?',
    body: `It is removed from this chat.${told}`,
    confirmLabel: 'Delete',
    danger: true,
  });
  if (confirmed) await runOrNotify(() => rpc.call('messages.delete', { id }), 'Message not deleted');
}

export async function copyMessageText(text: string): Promise<void> {
  await runOrNotify(async () => {
    await writeClipboard(text);
    showToast({ title: 'Copied' }, 1500);
  }, 'Copy failed');
}

/** The same line gives the same task, however often it is asked for. */
export async function taskFromMessage({ id }: Line): Promise<void> {
  await runOrNotify(async () => {
    const { tasks, failed } = await rpc.call('tasks.addLine', {
      text: '',
      clientId: `msg-${id}`,
      from: { message: id },
    });
    const [task] = tasks;
    if (!task) throw new Error(failed[0] ?? 'The message has no text for a task.');
    showTaskAdded(task);
  }, 'Task not added');
}
