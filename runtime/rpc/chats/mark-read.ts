import { rejectParam } from '../../../common/fields/params.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { Services } from '../../services.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import type { Handler } from '../registrar.ts';

export const markChatRead: Handler<'chats.markRead'> = (params, context) => {
  const caller = chatCallerOf(context);
  const { chat, member } = caller.reads(params.id);
  const seq = readMark(params, context.services, chat.id);
  if (seq !== undefined && (!caller.person || member)) context.services.chats.markRead(chat.id, caller.id, seq);
  rememberLastChat(context, chat.id);
  return { ok: true };
};

function readMark(
  { messageId, seq }: ParamsOf<'chats.markRead'>,
  { chats }: Services,
  chatId: string,
): number | undefined {
  if (messageId === undefined) return seq ?? rejectParam('seq', 'a number');
  const line = chats.message(messageId);
  return line?.conversationId === chatId ? line.seq : undefined;
}
