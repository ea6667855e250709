import '../../controls/layout/group.css';
import './member-chats.css';
import { chatGroup, compareChatRecency } from '../../../../common/chats/chat-list-rules.ts';
import { hasMember } from '../../../../common/chats/members.ts';
import { humanId } from '../../../../common/ids.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { activeMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';
import { chatList } from '../../data/chats/chat-store.ts';
import { ChatRow } from '../chat-list/chat-row.tsx';
import { createChat, newChatSpec } from './create-chat.ts';

/** For the page of an agent or a colleague: the chats that the person shares with them. */
export function MemberChats({ memberId, canStart }: { memberId: string; canStart: boolean }) {
  const [busy, run] = useBusyAction();
  const chats = chatsWithMember(chatList.value, memberId);
  if (!canStart && chats.length === 0) return null;
  return (
    <section class="group member-chats" aria-label="Chats">
      <header>
        <h2>Chats</h2>
        {canStart && (
          <Button
            variant="ghost"
            icon="plus"
            busy={busy}
            onClick={() => run(() => createChat(newChatSpec([memberId])))}
          >
            New chat
          </Button>
        )}
      </header>
      <ul class="flush">
        {chats.map((chat) => (
          <ChatRow key={chat.id} chat={chat} />
        ))}
      </ul>
    </section>
  );
}

function chatsWithMember(chats: readonly Chat[], memberId: string): Chat[] {
  const isShared = (chat: Chat) => [memberId, humanId].every((id) => hasMember(activeMembers(chat), id));
  return chats.filter((chat) => chatGroup(chat) === 'main' && isShared(chat)).sort(compareChatRecency);
}
