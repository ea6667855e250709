import { noUsableModel } from '../../../../../common/models/accounts/team-readiness.ts';
import { ChatAvatar } from '../../../controls/avatars/chat-avatar.tsx';
import { Button } from '../../../controls/button.tsx';
import { Centered, EmptyState } from '../../../controls/empty-state.tsx';
import { agentMembers } from '../../../data/chats/chat-members.ts';
import { type Chat, chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { historyComplete } from '../../../data/lines/lines-store.ts';
import { liveDataShown } from '../../../data/load/store-state.ts';
import { accountList, modelList } from '../../../data/models.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { goTo } from '../../../foundation/routes/router.ts';

/** Stands in a chat that has no line yet, and says how it begins. */
export function ChatIntro({ conversationId }: { conversationId: string }) {
  const chat = chatsById.get(conversationId);
  if (!chat || !historyComplete(conversationId)) return null;
  return (
    <div class="chat-intro">
      <Centered>
        <ChatAvatar chat={chat} size={56} />
        <div>
          <h2>{chatTitle(chat)}</h2>
          <FirstStep chat={chat} />
        </div>
      </Centered>
    </div>
  );
}

function FirstStep({ chat }: { chat: Chat }) {
  if (chat.archivedAt) return <EmptyState>No messages yet.</EmptyState>;
  if (agentMembers(chat).length === 0) return <EmptyState>Write the first message below.</EmptyState>;
  const knowsModels = liveDataShown.value && canCall('accounts.list');
  if (knowsModels && noUsableModel(modelList.value, accountList.value)) {
    return (
      <>
        <EmptyState>No AI is connected yet, so nobody here can answer.</EmptyState>
        {canCall('accounts.detect') && (
          <Button variant="primary" onClick={() => goTo.settings('models')}>
            Connect an AI
          </Button>
        )}
      </>
    );
  }
  if (accountList.value.some(({ plan }) => plan === 'test'))
    return <EmptyState>A demo without an AI: whatever you write here is repeated.</EmptyState>;
  return <EmptyState>Write below what you need, in your own words.</EmptyState>;
}
