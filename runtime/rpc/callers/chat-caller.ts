import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import type { ChatSummary, Member } from '../../../common/records/conversation.ts';
import type { Message } from '../../../common/records/message.ts';
import type { Person } from '../../../common/records/person.ts';
import { callingAgentId, type ExternalScope, isAgentOrScript } from '../../../common/rpc.ts';
import { isOwnChat } from '../../org/external/is-own-chat.ts';
import { isChatClosed } from '../../security/others-chats.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { type ChatAccess, colleagueChatAccess } from '../../visibility/chat-access.ts';
import {
  chatSummaryForAgent,
  chatSummaryForColleague,
  chatSummaryForOutsider,
  memberForColleague,
} from '../../visibility/chats-for-others.ts';
import { idForColleague, idFromColleague } from '../../visibility/ids-for-colleague.ts';
import { messageForColleague, messageForOutsider } from '../../visibility/lines-for-others.ts';
import { colleagueCallerOf, personOfCall, requireLiveCaller } from './who-calls.ts';

/** Who calls, what they read, and how ids and records look to them. Made afresh for each call. */
export interface ChatCallerView {
  /** The owner's devices have the owner's view, and so has a partner's window; so have agents and scripts, but for chats that are private. */
  kind: 'owner' | 'external' | 'colleague';
  /** The caller's member id. */
  id: string;
  colleague?: Person;
  /** From the caller's spelling into the system's. */
  real(id: string): string;
  view(id: string): string;
  /** Nothing for a chat that is missing or hidden from the caller. */
  access(chatId: string): ChatAccess | undefined;
  /** The same, but refuses. */
  reads(chatId: string): ChatAccess;
  member(member: Member): Member;
  message(line: Message): Message;
  summary(chat: ChatSummary): ChatSummary;
}

export function chatCallerOf(context: RpcContext): ChatCallerView {
  const { services, scope } = context;
  if (scope.kind === 'external') {
    requireLiveCaller(context);
    return externalChatView(services, scope);
  }
  const colleague = colleagueCallerOf(context);
  if (colleague) return colleagueChatView(services, colleague);
  return isAgentOrScript(scope)
    ? agentChatView(services, callingAgentId(scope))
    : { ...ownerChatView(services), id: personOfCall(context) };
}

/** Without an agent, that of a script. */
function agentChatView(services: Services, agentId: string | undefined): ChatCallerView {
  const whole = ownerChatView(services);
  const access = (chatId: string) => (isChatClosed(services, agentId, chatId) ? undefined : whole.access(chatId));
  const reads = (chatId: string) => access(chatId) ?? throwNotFound('Chat', { conversationId: chatId });
  return { ...whole, access, reads, summary: chatSummaryForAgent };
}

export function colleagueChatView(services: Services, colleague: Person): ChatCallerView {
  const access = (chatId: string) => colleagueChatAccess(services.db, colleague.id, chatId);
  const reads = (chatId: string) => access(chatId) ?? throwNotFound('Chat', { conversationId: chatId });
  return {
    kind: 'colleague',
    id: colleague.id,
    colleague,
    real: (id) => idFromColleague(colleague.id, id),
    view: (id) => idForColleague(colleague.id, id),
    access,
    reads,
    member: (member) => memberForColleague(colleague.id, member),
    message: (line) => messageForColleague(services, colleague.id, line),
    summary: (chat) => chatSummaryForColleague(services, colleague.id, chat, reads(chat.id)),
  };
}

export function externalChatView(services: Services, scope: ExternalScope): ChatCallerView {
  const { memberId, conversationId: ownChatId } = scope;
  const whole = ownerChatView(services);
  return {
    ...whole,
    kind: 'external',
    id: memberId,
    access: (chatId) => (isOwnChat(services, scope, chatId) ? whole.access(ownChatId) : undefined),
    reads(conversationId) {
      if (isOwnChat(services, scope, conversationId)) return whole.reads(ownChatId);
      throw new OstrelError('forbidden', 'External agents can only use their own chat.', {
        details: { conversationId },
      });
    },
    message: messageForOutsider,
    summary: chatSummaryForOutsider,
  };
}

function ownerChatView({ chats }: Services): ChatCallerView {
  return {
    kind: 'owner',
    id: humanId,
    real: unchanged,
    view: unchanged,
    access(chatId) {
      const chat = chats.get(chatId);
      return chat && { chat, times: 'all' };
    },
    reads: (chatId) => ({ chat: chats.require(chatId), times: 'all' }),
    member: unchanged,
    message: unchanged,
    summary: unchanged,
  };
}

function unchanged<T>(value: T): T {
  return value;
}
