import './call-row.css';
import type { ComponentChildren } from 'preact';
import { humanId } from '../../../../common/ids.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Avatar } from '../../controls/avatars/avatar.tsx';
import { ChatAvatar } from '../../controls/avatars/chat-avatar.tsx';
import { IconButton } from '../../controls/button.tsx';
import { classes } from '../../controls/classes.ts';
import { activeMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { route } from '../../foundation/routes/router.ts';
import { chatCallable } from '../enter/enter-call.ts';
import { callMemberRows } from '../sheet/member-rows.ts';
import { callAgain, openCall } from './calls-page-actions.ts';

interface CallRowProps {
  chatId: string;
  chat?: Chat;
  title: string;
  /** After the title: how many calls, how many unread lines. */
  count?: string;
  line: ComponentChildren;
  /** Below the line, and whole. */
  reason?: string;
  /** The call's line in the chat, at which it opens. */
  messageId?: string;
  unseen?: boolean;
  /** Another row stands for the chat when that is open. */
  second?: boolean;
  /** They stand under the words when there are several. */
  actions?: ComponentChildren;
  below?: boolean;
}

export function CallRow({
  chatId,
  chat,
  title,
  count,
  line,
  reason,
  messageId,
  unseen,
  second,
  actions,
  below,
}: CallRowProps) {
  const shown = !second && route.value.view === 'calls' && route.value.chat === chatId;
  return (
    <li class={classes('call-row', shown && 'current', unseen && 'unseen', below && 'below')}>
      <button type="button" aria-current={shown ? 'page' : undefined} onClick={() => openCall(chatId, messageId)}>
        <ChatFaces chat={chat} title={title} />
        <span class="grow">
          <b class="ellipsis">
            {title}
            {count && ` · ${count}`}
          </b>
          {line && <small>{line}</small>}
          {reason && <small class="reason">{reason}</small>}
        </span>
      </button>
      {actions && <span class="call-actions">{actions}</span>}
    </li>
  );
}

export function CallChatButton({ chat, title, again }: { chat?: Chat; title: string; again?: boolean }) {
  if (!chat || !chatCallable(chat) || callMemberRows(chat).length === 0) return null;
  return (
    <IconButton
      icon="phone"
      size="small"
      label={again ? `Call ${title} again` : `Call ${title}`}
      title={again ? 'Call again' : 'Call'}
      onClick={() => callAgain(chat.id)}
    />
  );
}

/** Of a group, its first two members. `title` stands in for a chat that this page does not know. */
function ChatFaces({ chat, title }: { chat?: Chat; title: string }) {
  const others = chat ? activeMembers(chat).filter(({ memberId }) => memberId !== humanId) : [];
  const pair = chat?.settings.image ? [] : others.slice(0, 2);
  return (
    <span class="call-faces">
      {!chat ? (
        <Avatar name={title} size={40} />
      ) : pair.length < 2 ? (
        <ChatAvatar chat={chat} size={40} />
      ) : (
        pair.map(({ memberId }) => <AgentAvatar key={memberId} agentId={memberId} size={28} />)
      )}
    </span>
  );
}
