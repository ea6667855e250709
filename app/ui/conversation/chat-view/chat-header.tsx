import './chat-header.css';
import { humanId } from '../../../../common/ids.ts';
import { ChatAvatar } from '../../controls/avatars/chat-avatar.tsx';
import { classes } from '../../controls/classes.ts';
import { activeMembers, chatPartner } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { activeAgentsById, allAgentsById, authorName } from '../../data/organisation.ts';
import { compactLayout } from '../../foundation/platform.ts';
import { goBack } from '../../foundation/routes/go-back.ts';
import { connectionFacts } from '../../frame/connection/connection-facts.ts';
import { connectionText } from '../../frame/connection/connection-text.ts';
import { backButton } from '../../frame/header/cells.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';

export function ChatHeader({ chat }: { chat?: Chat }) {
  return (
    <FrameHeader lead={compactLayout.value ? backButton(goBack) : undefined} title={chat && <ChatHead chat={chat} />} />
  );
}

function ChatHead({ chat }: { chat: Chat }) {
  const away = connectionText(connectionFacts()) ?? pausedText(chat);
  const note = away ?? whoIsHere(chat);
  return (
    <div class="chat-header">
      <ChatAvatar chat={chat} size={compactLayout.value ? 32 : 26} />
      <div>
        <h2 class="ellipsis">{chatTitle(chat)}</h2>
        {note && (
          <p class={classes('ellipsis', away && 'away')} role="status" title={note}>
            {note}
          </p>
        )}
      </div>
    </div>
  );
}

function pausedText(chat: Chat): string | undefined {
  const agent = activeAgentsById.value.get(chatPartner(chat)?.memberId ?? '');
  return agent?.status === 'paused' ? 'Paused · answers when resumed' : undefined;
}

/** The role of the one agent, or the names of several members. */
function whoIsHere(chat: Chat): string | undefined {
  const partner = chatPartner(chat);
  if (partner) return allAgentsById.value.get(partner.memberId)?.role;
  const others = activeMembers(chat).filter(({ memberId }) => memberId !== humanId);
  return others.map(({ memberId }) => authorName(memberId)).join(', ');
}
