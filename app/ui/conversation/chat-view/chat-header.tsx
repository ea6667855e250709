import { leadIdOf } from '../../../../common/chats/members.ts';
import { ChatAvatar } from '../../controls/avatars/chat-avatar.tsx';
import { IconButton } from '../../controls/button.tsx';
import { Icon } from '../../controls/icon.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { activeMembers, chatPartner } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { chatsWithArea, showChatArea } from '../../foundation/chat-area.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { chatPanel, chatsWithNewTabs, offeredAreas } from '../../foundation/page-signals.ts';
import { goBack } from '../../foundation/routes/go-back.ts';
import { goTo, navigate } from '../../foundation/routes/router.ts';
import type { Cell } from '../../frame/header/cells.ts';
import { backButton } from '../../frame/header/cells.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';
import { useChatMenu } from '../chat-menu/use-chat-menu.ts';
import { profileTarget } from '../profile-target.ts';
import { ChatSubLine } from './chat-sub-line.tsx';
import { closeDetails, panelTitle } from './details/chat-panel.ts';
import './chat-header.css';

/** Its place is kept until it is known whether the chat can be called. */
const LazyCallCell = lazyView(
  async () => (await import('../../calls/enter/call-cell.tsx')).CallCell,
  () => <i />,
);
const LazyHeaderMenu = lazyView(async () => (await import('../chat-menu/header-menu.tsx')).HeaderMenu);

export function ChatHeader({ chat }: { chat?: Chat }) {
  const lead = chatBackCell(chat);
  if (!chat) return <FrameHeader lead={lead} />;
  const panel = chatPanel.value && !compactLayout.value ? { title: 'Details', onClose: closeDetails } : undefined;
  const call = { id: 'call', slot: <LazyCallCell chat={chat} /> };
  const menu = { id: 'menu', slot: <MenuButton chat={chat} /> };
  return (
    <FrameHeader
      lead={lead}
      title={<ChatHeaderTitle chat={chat} />}
      near={compactLayout.value ? [call, paneCell(chat.id), menu] : [call, menu]}
      panel={panel}
    />
  );
}

function ChatHeaderTitle({ chat }: { chat: Chat }) {
  const open = chatPanel.value !== null;
  const toggle = () => (chatPanel.value = open ? null : 'details');
  const profile = profileTarget(chatPartner(chat)?.memberId ?? leadIdOf(activeMembers(chat)));
  return (
    <div class="chat-header" {...useChatMenu(chat)}>
      <button
        type="button"
        class="touch-target"
        tabIndex={profile ? 0 : -1}
        title={profile?.title}
        onClick={profile?.open ?? toggle}
      >
        <ChatAvatar chat={chat} size={compactLayout.value ? 32 : 28} />
      </button>
      <div>
        <h1>
          <button
            type="button"
            class="chat-title touch-target"
            title={panelTitle(chat)}
            aria-expanded={open}
            onClick={toggle}
          >
            <span class="ellipsis">{chatTitle(chat)}</span>
            <Icon name="caret-down" size={12} />
          </button>
        </h1>
        <ChatSubLine chat={chat} />
      </div>
    </div>
  );
}

function MenuButton({ chat }: { chat: Chat }) {
  const { button, popover } = usePopover();
  return (
    <>
      <IconButton class="frame-header-button" icon="dots-three" label="Chat menu" {...button} />
      {popover.open && <LazyHeaderMenu chat={chat} {...popover} />}
    </>
  );
}

function paneCell(chatId: string): Cell {
  const open = chatsWithArea.value.includes(chatId);
  const onClick = () => showChatArea(chatId, !open);
  const badge = !open && chatsWithNewTabs.value.includes(chatId) ? 'dot' : undefined;
  return { id: 'pane', icon: 'browsers', label: 'Side pane', pressed: open, expanded: open, badge, onClick };
}

function chatBackCell(chat: Chat | undefined): Cell | undefined {
  if (chat?.task) return backButton(() => backFromTaskRoom(chat.id));
  return compactLayout.value ? backButton(goBack) : undefined;
}

/** Where there is no list of tasks, back leads to the chat that the task came from. */
function backFromTaskRoom(taskId: string): void {
  const id = taskRecords.get(taskId)?.conversationId;
  if (offeredAreas.value.includes('tasks')) goTo.tasks();
  else navigate(id && id !== taskId ? { view: 'chat', id } : { view: 'chats' });
}
