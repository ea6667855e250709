import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { isHumanId } from '../../../common/ids.ts';
import { directChatIdOf, openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import type { Handler } from '../registrar.ts';
import { requireAgentInSpaces, requireStartChats } from './colleagues/person-rights.ts';

export const directChat: Handler<'chats.direct'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  // A colleague's call has passed no schema.
  rejectUnknownParams(sentOf(params), ['memberId']);
  const memberId = caller.real(params.memberId);

  if (memberId === caller.id) rejectParam('memberId', 'someone other than you');
  if (caller.person && !directChatIdOf(services, caller.id, memberId)) {
    requireStartChats(caller.person);
    if (!isHumanId(memberId)) requireAgentInSpaces(services, caller.person, memberId, { agentId: memberId });
  }

  const chatId = openDirectChat(services, caller.id, memberId);
  services.chats.unarchive(chatId);
  rememberLastChat(context, chatId);
  return caller.summary(services.chats.summary(chatId));
};
