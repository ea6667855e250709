import { humanId } from '../../../../common/ids.ts';
import { AgentAvatar } from '../../controls/avatars/agent-avatar.tsx';
import { Avatar } from '../../controls/avatars/avatar.tsx';
import { ChatAvatar } from '../../controls/avatars/chat-avatar.tsx';
import { activeMembers } from '../../data/chats/chat-members.ts';
import type { Chat } from '../../data/chats/chat-store.ts';

/** Of a group, its first two members. `title` stands in for a chat that this page does not know. */
export function ChatFaces({ chat, title }: { chat?: Chat; title: string }) {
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
