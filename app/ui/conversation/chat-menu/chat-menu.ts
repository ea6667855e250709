import { isDirectChat } from '../../../../common/chats/direct-pair.ts';
import type { Deed } from '../../../../common/methods/members-pc.ts';
import type { MenuItem } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatList } from '../../data/chats/chat-store.ts';
import { markChatRead } from '../../data/lines/lines-store.ts';
import { offer, type RecordMenu } from '../../data/may-change.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { taskMenu } from '../../tasks/actions/task-menu.ts';
import { openTask } from '../../tasks/open-task.ts';
import { changeChatImage, exportChat, renameChat, updateChat } from './change-chat.ts';
import { archiveChat, canLeaveChat, deleteChat, leaveChat, unarchiveChat } from './end-chat.ts';
import { moveChatUnder, parentCandidates, showPutUnderMenu } from './put-under.ts';

/** What the person may do with a chat. From the list, it begins with "Open". */
export function chatMenu(chat: Chat, { open = false } = {}): RecordMenu {
  const { id, task, pinned, unread, archivedAt, settings } = chat;
  const item = (deed: Deed | 'reads', shown: MenuItem) => offer(chat, deed, shown);
  const muted = settings.notifications === 'off';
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
