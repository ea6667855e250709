import { callingAgentId, isScript } from '../../../common/rpc.ts';
import { type ChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';

// Of a colleague's and a script's hits, those in chats or times hidden from them are dropped afterwards.
const oversampling = 4;

export const searchChats: Handler<'chats.search'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const { text, conversationId, limit = 30 } = params;
  if (conversationId && caller.colleague) caller.reads(conversationId);

  const hits = services.chats.search(text, {
    conversationId,
    memberId: caller.colleague?.role === 'member' ? caller.id : callingAgentId(context.scope),
    limit: caller.colleague || isScript(context.scope) ? limit * oversampling : limit,
  });

  const readable = new Map<string, { access: ChatAccess; title: string }>();
  for (const id of new Set(hits.map(({ message }) => message.conversationId))) {
    const access = caller.access(id);
    if (access) readable.set(id, { access, title: chatTitleOf(services, id, caller.id) });
  }
  return hits
    .flatMap(({ message, snippet }) => {
      const chat = readable.get(message.conversationId);
      if (!chat || !readsTime(chat.access, message.createdAt)) return [];
      return { message: caller.message(message), conversationTitle: chat.title, snippet };
    })
    .slice(0, limit);
};
