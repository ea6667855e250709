import { leadIdOf } from '../../../../common/chats/members.ts';
import { isAgentPaused } from '../../../../common/org/is-agent-paused.ts';
import { ChatAvatar } from '../../controls/avatars/chat-avatar.tsx';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { activeMembers, chatPartner } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { companyIsAway } from '../../data/company-pcs.ts';
import {
  activeAgentsById,
  allAgentsById,
  authorName,
  awaitedName,
  chatRunAgents,
  runsInChat,
} from '../../data/organisation.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { waitWords } from '../../data/wait-words.ts';
import { chatsWithArea, showChatArea } from '../../foundation/chat-area.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { chatPanel, chatsWithNewTabs, offeredAreas } from '../../foundation/page-signals.ts';
import { goBack } from '../../foundation/routes/go-back.ts';
import { goTo, navigate } from '../../foundation/routes/router.ts';
import { connectionFacts } from '../../frame/connection/connection-facts.ts';
import { connectionText } from '../../frame/connection/connection-text.ts';
import { backButton, type Cell } from '../../frame/header/cells.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';
import { roomAsks } from '../ask-strip/room-asks.ts';
import { useChatMenu } from '../chat-menu/use-chat-menu.ts';
import { profileTarget } from '../profile-target.ts';
import { showMessage } from '../show-message.ts';
import { closeDetails, panelTitle } from './details/chat-panel.ts';
import { anyLiveRunOpen, isCrowd, toggleLiveRuns } from './live-bar/open-live-runs.ts';
import './chat-header.css';

/** Its place is kept until it is known whether the chat can be called. */
const LazyCallCell = lazyView(
  async () => (await import('../../calls/enter/call-cell.tsx')).CallCell,
  () => <i />,
);
const LazyHeaderMenu = lazyView(async () => (await import('../chat-menu/header-menu.tsx')).HeaderMenu);
const LazyColleagueLine = lazyView(async () => (await import('./colleague-line.tsx')).ColleagueLine);
const LazyWaitLine = lazyView(async () => (await import('./wait-line.tsx')).WaitLine);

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

/** Beside the chat's title: what is wrong, what waits for the person, who works, or else who is here. */
function ChatSubLine({ chat }: { chat: Chat }) {
  const away = connectionText(connectionFacts()) ?? companyAwayText(chat) ?? pausedText(chat);
  const { conversationId = chat.id, messageId } = (chat.task && roomAsks(chat.id)[0]) || {};
  if (!away && messageId)
    return (
      <p class="ellipsis">
        <button type="button" class="link" onClick={() => showMessage(conversationId, messageId)}>
          Waits for your answer
        </button>
      </p>
    );
  const working = away ? undefined : liveLine(chat);
  // A phone's header has no room for a second target; the live bar has the same button.
  if (working && !compactLayout.value && canCall('runs.items'))
    return <ChatLiveButton chatId={chat.id} text={working} />;
  const partner = chat.task ? undefined : chatPartner(chat)?.memberId;
  if (!away && !working && partner && !allAgentsById.value.has(partner)) return <LazyColleagueLine id={partner} />;
  const note = away ?? working;
  return note ? (
    <p class={classes('ellipsis', away && 'away')} role={away ? 'status' : undefined} title={note}>
      {note}
    </p>
  ) : (
    <LazyWaitLine chat={chat} />
  );
}

function ChatLiveButton({ chatId, text }: { chatId: string; text: string }) {
  const runs = runsInChat(chatId);
  const runIds = isCrowd(runs) ? [chatId] : runs.map(({ runId }) => runId);
  return (
    <p class="ellipsis">
      <button type="button" title={text} aria-expanded={anyLiveRunOpen(runIds)} onClick={() => toggleLiveRuns(runIds)}>
        {text}
      </button>
    </p>
  );
}

function companyAwayText({ ofCompany }: Chat): string | undefined {
  return ofCompany && companyIsAway.value ? waitWords.get()?.waitText('companyAway') : undefined;
}

function pausedText(chat: Chat): string | undefined {
  const agent = activeAgentsById.value.get(chatPartner(chat)?.memberId ?? '');
  return agent && isAgentPaused(agent) ? waitWords.get()?.pauseText(agent) : undefined;
}

export function liveLine(chat: Chat): string | undefined {
  const [id, ...others] = chatRunAgents(chat.id);
  if (!id || !rpc.isOpen) return undefined;
  if (others.length > 0) return `${others.length + 1} at work`;
  const awaited = runsInChat(chat.id).map(awaitedName);
  const waits = awaited.every(Boolean) && `waits for ${awaited[0]}`;
  // Others may work on what came from a chat of two.
  if (chatPartner(chat)?.memberId === id) return waits || 'working';
  return `${authorName(id)} ${waits || 'is working'}`;
}
