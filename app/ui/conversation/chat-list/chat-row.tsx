import { isMuted } from '../../../../common/chats/chat-level.ts';
import { lazyView } from '../../controls/lazy.tsx';
import { closestTo } from '../../controls/listen.ts';
import { memo } from '../../controls/memo.ts';
import { chatPartner } from '../../data/chats/chat-members.ts';
import { useChatMenu } from '../chat-menu/use-chat-menu.ts';
import { openChatDetails } from '../chat-view/details/chat-panel.ts';
import { profileTarget } from '../profile-target.ts';
import './chat-row.css';
import type { ComponentChildren } from 'preact';
import { ChatAvatar } from '../../controls/avatars/chat-avatar.tsx';
import { Badge } from '../../controls/badge.tsx';
import { classes } from '../../controls/classes.ts';
import { Icon } from '../../controls/icon.tsx';
import { shortTime } from '../../controls/time-texts.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { lastShownLine } from '../../data/lines/lines-store.ts';
import { compactLayout } from '../../foundation/layout.ts';
import { goTo } from '../../foundation/routes/router.ts';
import { rowPreview } from './row-preview.ts';

const LazyFoundText = lazyView(
  async () => (await import('./found-text.tsx')).FoundText,
  ({ text }) => text,
);

interface ChatRowProps {
  chat: Chat;
  active?: boolean;
  muted?: boolean;
  /** What is searched for. */
  mark?: string;
  child?: boolean;
  /** The control that shows and hides the chat's sub-chats. */
  toggle?: ComponentChildren;
}

export const ChatRow = memo(function ChatRow({ chat, active = false, muted, mark = '', child, toggle }: ChatRowProps) {
  const unread = !muted && chat.unread > 0;
  const silenced = isMuted(chat.settings);
  const at = lastShownLine(chat.id)?.createdAt ?? chat.lastMessageAt;
  const { text, isDraft } = rowPreview(chat, active);
  const profile = chat.settings.image ? undefined : profileTarget(chatPartner(chat)?.memberId);

  function open(event: Event): void {
    if (!closestTo(event, '.chat-row-face')) goTo.chat(chat.id);
    else if (profile) profile.open();
    else openChatDetails(chat.id);
  }

  return (
    <li
      class={classes('chat-row', active && 'active', unread && 'unread', child && 'child', silenced && 'silenced')}
      {...useChatMenu(chat, { open: true })}
    >
      <button type="button" aria-current={active ? 'page' : undefined} onClick={open}>
        <span class="chat-row-face" title={profile?.title ?? 'Chat details'}>
          <ChatAvatar chat={chat} size={(child ? 26 : 32) + (compactLayout.value ? 8 : 0)} />
        </span>
        <span class="chat-row-line">
          <b class="ellipsis">{mark ? <LazyFoundText text={chatTitle(chat)} query={mark} /> : chatTitle(chat)}</b>
          {at !== undefined && <time>{shortTime(at)}</time>}
        </span>
        {(text || chat.pinned || unread || silenced) && (
          <span class="chat-row-line second">
            <span class={classes('ellipsis', isDraft && 'draft')}>
              {(mark && text && <LazyFoundText cut text={text} query={mark} />) || text || '\u00a0'}
            </span>
            {chat.settings.mailboxes && <Icon name="envelope-simple" size={12} title="About your mail" />}
            {silenced && <Icon name="bell-slash" size={12} title="Muted" />}
            {chat.pinned && <Icon name="push-pin" size={12} title="Pinned" />}
            {unread && <UnreadBadge count={chat.unread} important={Boolean(chat.importantUnread)} />}
          </span>
        )}
      </button>
      {toggle}
    </li>
  );
});

function UnreadBadge({ count, important }: { count: number; important: boolean }) {
  const label = `${count} unread${important ? ', important' : ''}`;
  return <Badge count={count} important={important} label={label} />;
}
