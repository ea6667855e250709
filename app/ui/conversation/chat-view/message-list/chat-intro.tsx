import { noUsableModel } from '../../../../../common/models/accounts/team-readiness.ts';
import { closedAccount, silentService } from '../../../../../common/models/accounts/why-none-runs.ts';
import { waitReason } from '../../../../../common/org/line-waits.ts';
import { ChatAvatar } from '../../../controls/avatars/chat-avatar.tsx';
import { Button } from '../../../controls/button.tsx';
import { Centered, EmptyState } from '../../../controls/empty-state.tsx';
import { agentMembers } from '../../../data/chats/chat-members.ts';
import { chatsById } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { historyComplete } from '../../../data/lines/lines-store.ts';
import { liveDataShown } from '../../../data/load/store-state.ts';
import { accountList, modelList } from '../../../data/models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { goTo } from '../../../foundation/routes/router.ts';

/** Stands in a chat that has no line yet, and says how it begins. */
export function ChatIntro({ conversationId }: { conversationId: string }) {
  const chat = chatsById.get(conversationId);
  if (!chat) return null;
  if (!historyComplete(conversationId))
    return rpc.status.value === 'open' ? null : (
      <EmptyState>Its messages show once Tamsel is connected again.</EmptyState>
    );
  const hasAgents = agentMembers(chat).length > 0 && !chat.archivedAt;
  const noAi =
    hasAgents && liveDataShown.value && canCall('accounts.list') && noUsableModel(modelList.value, accountList.value);
  return (
    <div class="chat-intro">
      <Centered>
        <ChatAvatar chat={chat} size={56} />
        <div>
          <h2>{chatTitle(chat)}</h2>
          <EmptyState>
            {noAi ? `${whyNoAi()}, so nobody here can answer.` : hasAgents ? firstStep() : 'No messages yet.'}
          </EmptyState>
        </div>
        {noAi && canCall('accounts.detect') && (
          <Button variant="primary" onClick={() => goTo.settings('models')}>
            Connect an AI
          </Button>
        )}
      </Centered>
    </div>
  );
}

function whyNoAi(): string {
  const known = silentService(accountList.value) ?? closedAccount(accountList.value);
  return known ? waitReason(known.cause, known) : 'No AI is connected yet';
}

function firstStep(): string {
  const isDemo = accountList.value.some(({ plan }) => plan === 'test');
  return isDemo
    ? 'This demo has no AI: its agents repeat what you write.'
    : 'Write below what you need, in your own words.';
}
