import type { SearchHit } from '../../../common/chats/method-answers.ts';
import type { Part } from '../../../common/list-part.ts';
import { callingAgentId, isScript } from '../../../common/rpc.ts';
import { type ChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { seenPart } from '../../visibility/seen-part.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';

export const searchChats: Handler<'chats.search'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const { text, conversationId, limit = 30, skip } = params;
  if (conversationId && caller.colleague) caller.reads(conversationId);

  const memberId = caller.colleague?.role === 'member' ? caller.id : callingAgentId(context.scope);
  const search = (part: Part) => services.chats.search(text, { conversationId, memberId, ...part });
  const chats = new Map<string, { access: ChatAccess; title: string } | undefined>();
  const chatOf = (id: string) => {
    const access = chats.has(id) ? undefined : caller.access(id);
    if (!chats.has(id)) chats.set(id, access && { access, title: chatTitleOf(services, id, caller.id) });
    return chats.get(id);
  };
  const see = ({ message, snippet }: ReturnType<typeof search>[number]): SearchHit | undefined => {
    const chat = chatOf(message.conversationId);
    if (!chat || !readsTime(chat.access, message.createdAt)) return undefined;
    return { message: caller.message(message), conversationTitle: chat.title, snippet };
  };
  // Some chats and times are hidden from a colleague and from a script.
  if (caller.colleague || isScript(context.scope)) return seenPart(search, see, { skip, limit });
  return search({ skip, limit }).flatMap((hit) => see(hit) ?? []);
};
