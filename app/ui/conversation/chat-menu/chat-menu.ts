import { isMuted } from '../../../../common/chats/chat-level.ts';
import { chatGroup, sortChats } from '../../../../common/chats/chat-list-rules.ts';
import { isDirectChat } from '../../../../common/chats/direct-pair.ts';
import { hasMember } from '../../../../common/chats/members.ts';
import { humanId } from '../../../../common/ids.ts';
import type { Deed } from '../../../../common/methods/changing-methods.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { type MenuItem, sectionOf } from '../../controls/menus/menu-sections.ts';
import { openFollowingMenu } from '../../controls/menus/open-following-menu.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { activeMembers, agentMembers } from '../../data/chats/chat-members.ts';
import { type Chat, chatList, removeChat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { markChatRead } from '../../data/lines/lines-store.ts';
import { offer, type RecordMenu } from '../../data/may-change.ts';
import { chatNames } from '../../data/namesakes.ts';
import { seesAsColleague } from '../../data/owned.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { chatPanel, offeredAreas } from '../../foundation/page-signals.ts';
import { activeChatId, goTo, navigate } from '../../foundation/routes/router.ts';
import { taskMenu } from '../../tasks/actions/task-menu.ts';
import { openTask } from '../../tasks/open-task.ts';
import { scheduleNames, scheduleState } from '../schedules/schedule-lists.ts';
import { changeChatImage, exportChat, renameChat, updateChat } from './change-chat.ts';

const putUnderShown = 8;

/** What the person may do with a chat. From the list, it begins with "Open". */
export function chatMenu(chat: Chat, { open = false } = {}): RecordMenu {
  const { id, task, pinned, unread, archivedAt, settings } = chat;
  const item = (deed: Deed | 'reads', shown: MenuItem) => offer(chat, deed, shown);
  const muted = isMuted(settings);
  const archived = archivedAt !== undefined;
  const record = task ? taskRecords.get(id) : undefined;
  return [
    sectionOf([open && task && item('reads', { label: 'Open', onSelect: () => openTask(id) })]),
    ...(record ? taskMenu(record) : []),
    sectionOf([
      open && !task && item('reads', { label: 'Open', onSelect: () => goTo.chat(id) }),
      !task &&
        item('chats.update pinned', {
          label: pinned ? 'Unpin' : 'Pin',
          onSelect: () => updateChat(chat, { pinned: !pinned }),
        }),
      unread > 0 &&
        item('chats.markRead', {
          label: 'Mark read',
          onSelect: () => runOrNotify(() => markChatRead(id, chat.lastSeq)),
        }),
      item('chats.update settings.notifications', {
        label: muted ? 'Unmute' : 'Mute',
        onSelect: () => updateChat(chat, { settings: { notifications: muted ? 'default' : 'off' } }),
      }),
    ]),
    sectionOf([
      !task &&
        !isDirectChat(chat) &&
        item('chats.update title', { label: 'Rename…', onSelect: () => renameChat(chat) }),
      !task &&
        !isDirectChat(chat) &&
        item('chats.update settings.image', { label: 'Change image…', onSelect: () => changeChatImage(chat) }),
      !task && placeItem(chat),
    ]),
    sectionOf([
      item('chats.export', { label: 'Export', onSelect: () => exportChat(chat) }),
      canLeaveChat(chat) && item('chats.members', { label: 'Leave', danger: true, onSelect: () => leaveChat(chat) }),
      !task && !archived && item('chats.archive', { label: 'Archive', onSelect: () => archiveChat(chat) }),
      !task && archived && item('chats.unarchive', { label: 'Unarchive', onSelect: () => unarchiveChat(chat) }),
      !task && item('chats.delete', { label: 'Delete', danger: true, onSelect: () => deleteChat(chat) }),
    ]),
  ];
}

function placeItem(chat: Chat) {
  const deed = 'chats.update settings.parentId';
  if (chat.settings.parentId)
    return offer(chat, deed, { label: 'Top level', onSelect: () => moveChatUnder(chat, null) });
  return (
    parentCandidates(chat, chatList.peek()).length > 0 &&
    offer(chat, deed, { label: 'Put under…', onSelect: () => showPutUnderMenu(chat) })
  );
}

async function archiveChat(chat: Chat): Promise<void> {
  const { id } = chat;
  const title = `Archive the chat “${chatTitle(chat)}”?`;
  if (await confirmDialog({ title, body: archiveNote(chat), confirmLabel: 'Archive' }))
    await closeAfter(id, () => rpc.call('chats.archive', { id }), 'Could not archive');
}

async function unarchiveChat({ id }: Chat): Promise<void> {
  await runOrNotify(() => rpc.call('chats.unarchive', { id }), 'Could not unarchive');
}

async function deleteChat(chat: Chat): Promise<void> {
  const { id } = chat;
  const list = () => rpc.call('schedules.list', { conversationId: id, all: true });
  const planned = (canCall('schedules.list') && (await runOrNotify(list, 'Could not read what is planned'))) || [];
  const lines = planned.filter((one) => one.kind === 'message' && scheduleState(one) !== 'ended');
  const note = lines.length > 0 ? `What is scheduled in it is not sent: ${scheduleNames(lines)}.` : undefined;
  const body = 'Its messages are deleted for good. Its files go too, unless something else uses them. Its tasks stay.';
  const title = `Delete the chat “${chatTitle(chat)}”?`;
  if (await confirmDialog({ title, body, note, confirmLabel: 'Delete', danger: true }))
    await closeAfter(id, () => rpc.call('chats.delete', { id }), 'Could not delete');
}

/** Only a colleague leaves, on a PC of their own too; the owner archives. */
function canLeaveChat(chat: Chat): boolean {
  return (
    seesAsColleague(chat) &&
    canCall('chats.members') &&
    !chat.task &&
    !chat.settings.system &&
    hasMember(activeMembers(chat), humanId)
  );
}

async function leaveChat(chat: Chat): Promise<void> {
  const { id, ofCompany } = chat;
  const lost = ofCompany
    ? 'It goes to your archived chats, and nothing new that is said there reaches you.'
    : 'You no longer see this chat or its messages.';
  const body = `${lost} Your earlier messages stay in it.`;
  const leave = () => rpc.call('chats.members', { id, remove: [humanId] }).then(() => removeChat(id));
  const title = `Leave the chat “${chatTitle(chat)}”?`;
  if (await confirmDialog({ title, body, confirmLabel: 'Leave', danger: true }))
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

/** The tree has two levels: a chat with sub-chats stays at the top, and a sub-chat takes none. */
function parentCandidates(chat: Chat, chats: readonly Chat[]): Chat[] {
  const group = chatGroup(chat);
  if (!group || chats.some(({ task, settings }) => !task && settings.parentId === chat.id)) return [];
  return sortChats(
    chats.filter((other) => other.id !== chat.id && !other.settings.parentId && chatGroup(other) === group),
    chatTitle,
  );
}

function showPutUnderMenu(chat: Chat): void {
  const items = [...chatNames(parentCandidates(chat, chatList.peek()))].map(([id, label]) => ({
    label,
    onSelect: () => moveChatUnder(chat, id),
  }));
  const rest = items.splice(putUnderShown).sort((a, b) => a.label.localeCompare(b.label));
  openFollowingMenu([
    { title: 'Put under', items },
    { title: 'All chats', items: rest },
  ]);
}

function moveChatUnder(chat: Chat, parentId: string | null): Promise<boolean> {
  return updateChat(chat, { settings: { parentId } }, 'Could not move the chat');
}
