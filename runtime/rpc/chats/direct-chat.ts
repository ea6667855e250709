import { readId, readParams, rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { isHumanId } from '../../../common/ids.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import { directChatIdOf, openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { RpcRegistry } from '../../server/rpc/rpc-registry.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import { is, takesOnly } from '../schema.ts';
import { requireAgentInSpaces, requireStartChats } from './colleagues/person-rights.ts';

const directParams = takesOnly(
  'Opens the one-to-one chat with an agent or a colleague, and makes it when there is none.',
  { memberId: is.id },
  ['memberId'],
);

export function addDirectChat(registry: RpcRegistry): void {
  registry.add('chats.direct', { agent: 'open', params: directParams }, directChat);
}

export function directChat(raw: unknown, context: RpcContext): ChatSummary {
  const { services } = context;
  const caller = chatCallerOf(context);
  // A colleague's call has passed no schema.
  const params = readParams(raw);
  rejectUnknownParams(params, ['memberId']);
  const memberId = caller.real(readId(params, 'memberId'));
  if (memberId === caller.id) rejectParam('memberId', 'someone other than you');
  if (caller.person && !directChatIdOf(services, caller.id, memberId)) {
    requireStartChats(caller.person);
    if (!isHumanId(memberId)) requireAgentInSpaces(services, caller.person, memberId, { agentId: memberId });
  }

  const chatId = openDirectChat(services, caller.id, memberId);
  services.chats.unarchive(chatId);
  rememberLastChat(context, chatId);
  return caller.summary(services.chats.summary(chatId));
}
