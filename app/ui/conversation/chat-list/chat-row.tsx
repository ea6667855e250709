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
import { compactLayout } from '../../foundation/platform.ts';
import { activeChatId, goTo } from '../../foundation/routes/router.ts';
import { rowPreview } from './row-preview.ts';

interface ChatRowProps {
  chat: Chat;
  muted?: boolean;
  child?: boolean;
  /** The control that shows and hides the chat's sub-chats. */
  toggle?: ComponentChildren;
}

export function ChatRow({ chat, muted, child, toggle }: ChatRowProps) {
  const active = chat.id === activeChatId.value;
  const unread = !muted && chat.unread > 0;
  const silenced = chat.settings.notifications === 'off';
  const at = lastShownLine(chat.id)?.createdAt ?? chat.lastMessageAt;
  const { text, isDraft } = rowPreview(chat, active);
  return (
    <li class={classes('chat-row', active && 'active', unread && 'unread', child && 'child', silenced && 'silenced')}>
      <button type="button" aria-current={active ? 'page' : undefined} onClick={() => goTo.chat(chat.id)}>
        <ChatAvatar chat={chat} size={(child ? 26 : 32) + (compactLayout.value ? 8 : 0)} />
        <span class="chat-row-line">
          <b class="ellipsis" dir="auto">
            {chatTitle(chat)}
          </b>
          {at !== undefined && <time>{shortTime(at)}</time>}
        </span>
        {(text || chat.pinned || unread) && (
          <span class="chat-row-line second">
            <span class={classes('ellipsis', isDraft && 'draft')} dir="auto">
              {text || '\u00a0'}
            </span>
            {chat.pinned && <Icon name="push-pin" size={12} title="Pinned" />}
            {unread && <UnreadBadge count={chat.unread} important={Boolean(chat.importantUnread)} />}
          </span>
        )}
      </button>
      {toggle}
    </li>
  );
}

function UnreadBadge({ count, important }: { count: number; important: boolean }) {
  const label = `${count} unread${important ? ', important' : ''}`;
  return <Badge count={count} important={important} label={label} />;
}
