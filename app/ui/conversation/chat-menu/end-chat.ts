import { hasMember } from '../../../../common/chats/members.ts';
import { humanId } from '../../../../common/ids.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { activeMembers, agentMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { removeChat } from '../../data/chats/chat-store.ts';
import { seesAsColleague } from '../../data/owned.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { chatPanel, offeredAreas } from '../../foundation/page-signals.ts';
import { activeChatId, navigate } from '../../foundation/routes/router.ts';

export async function archiveChat(chat: Chat): Promise<void> {
  const { id } = chat;
  if (await confirmDialog({ title: 'Archive chat?', body: archiveNote(chat), confirmLabel: 'Archive' }))
    await closeAfter(id, () => rpc.call('chats.archive', { id }), 'Could not archive');
}

export async function unarchiveChat({ id }: Chat): Promise<void> {
  await runOrNotify(() => rpc.call('chats.unarchive', { id }), 'Could not unarchive');
}

export async function deleteChat({ id }: Chat): Promise<void> {
  const body = 'Its messages are deleted for good. Its tasks stay.';
  if (await confirmDialog({ title: 'Delete chat?', body, confirmLabel: 'Delete', danger: true }))
    await closeAfter(id, () => rpc.call('chats.delete', { id }), 'Could not delete');
}

/** Only a colleague leaves, on a PC of their own too; the owner archives. */
export function canLeaveChat(chat: Chat): boolean {
  return (
    seesAsColleague(chat) &&
    canCall('chats.members') &&
    !chat.task &&
    !chat.settings.system &&
    hasMember(activeMembers(chat), humanId)
  );
}

export async function leaveChat({ id, ofCompany }: Chat): Promise<void> {
  const lost = ofCompany
    ? 'It goes to your archived chats, and nothing new that is said there reaches you.'
    : 'You no longer see this chat or its messages.';
  const body = `${lost} Your earlier messages stay in it.`;
  const leave = () => rpc.call('chats.members', { id, remove: [humanId] }).then(() => removeChat(id));
  if (await confirmDialog({ title: 'Leave chat?', body, confirmLabel: 'Leave', danger: true }))
    await closeAfter(id, leave, 'Could not leave the chat');
}

function archiveNote(chat: Chat): string {
  const { openTasks } = chat;
  const tasks = openTasks === 1 ? 'open task' : `${openTasks} open tasks`;
  if (openTasks === 0 && agentMembers(chat).length === 0)
    return 'It leaves your chat list, and comes back when something needs you.';
  const work = openTasks > 0 ? `Work on its ${tasks} goes on` : 'Its agents keep working there';
  return `It leaves your chat list. ${work}, and it comes back when something needs you.`;
}

async function closeAfter(chatId: string, action: () => Promise<unknown>, failureTitle: string): Promise<void> {
  await runOrNotify(() => action().then(() => closeChatView(chatId)), failureTitle);
}

function closeChatView(chatId: string): void {
  if (activeChatId.peek() !== chatId) return;
  navigate({ view: offeredAreas.value.includes('tasks') ? 'tasks' : 'chats' });
  chatPanel.value = null;
}
