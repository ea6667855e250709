import type { SharedPath } from '../../../../common/records/shared-columns.ts';
import type { MenuItem, MenuSection } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatList } from '../../data/chats/chat-store.ts';
import { markChatRead } from '../../data/lines/lines-store.ts';
import { mayCall, mayChangeChat } from '../../data/may-change.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { canCall } from '../../foundation/link/session.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { taskMenu } from '../../tasks/actions/task-menu.ts';
import { openTask } from '../../tasks/open-task.ts';
import { changeChatImage, exportChat, renameChat, updateChat } from './change-chat.ts';
import { archiveChat, canLeaveChat, deleteChat, leaveChat, unarchiveChat } from './end-chat.ts';
import { moveChatUnder, parentCandidates, showPutUnderMenu } from './put-under.ts';

/** What the person may do with a chat. From the list, it begins with "Open". */
export function chatMenu(chat: Chat, { open = false } = {}): MenuSection[] {
  const { id, task, pinned, unread, archivedAt, settings } = chat;
  const mayArrange = (path: SharedPath<'conversations'>) => !task && mayChangeChat(chat, path);
  const muted = settings.notifications === 'off';
  const archived = archivedAt !== undefined;
  const record = task ? taskRecords.get(id) : undefined;
  return [
    sectionOf([open && task && { label: 'Open', onSelect: () => openTask(id) }]),
    ...(record ? taskMenu(record) : []),
    sectionOf([
      open && !task && { label: 'Open', onSelect: () => goTo.chat(id) },
      mayArrange('pinned') && {
        label: pinned ? 'Unpin' : 'Pin',
        onSelect: () => updateChat(chat, { pinned: !pinned }),
      },
      unread > 0 && { label: 'Mark read', onSelect: () => runOrNotify(() => markChatRead(id, chat.lastSeq)) },
      mayChangeChat(chat, 'settings.notifications') && {
        label: muted ? 'Unmute' : 'Mute',
        onSelect: () => updateChat(chat, { settings: { notifications: muted ? 'default' : 'off' } }),
      },
    ]),
    sectionOf([
      mayArrange('title') && !settings.direct && { label: 'Rename…', onSelect: () => renameChat(chat) },
      mayArrange('settings.image') &&
        !settings.direct && { label: 'Change image…', onSelect: () => changeChatImage(chat) },
      mayArrange('settings.parentId') && placeItem(chat),
    ]),
    sectionOf([
      canCall('chats.export') && { label: 'Export', onSelect: () => exportChat(chat) },
      canLeaveChat(chat) && { label: 'Leave', danger: true, onSelect: () => leaveChat(chat) },
      !task && !archived && canCall('chats.archive') && { label: 'Archive', onSelect: () => archiveChat(chat) },
      !task && archived && canCall('chats.unarchive') && { label: 'Unarchive', onSelect: () => unarchiveChat(chat) },
      !task && mayCall(chat, 'chats.delete') && { label: 'Delete', danger: true, onSelect: () => deleteChat(chat) },
    ]),
  ];
}

function placeItem(chat: Chat): MenuItem | false {
  if (chat.settings.parentId) return { label: 'Top level', onSelect: () => moveChatUnder(chat, null) };
  return (
    parentCandidates(chat, chatList.peek()).length > 0 && {
      label: 'Put under…',
      onSelect: () => showPutUnderMenu(chat),
    }
  );
}
