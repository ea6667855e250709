import { throwNotFound } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { isAgentOrScript } from '../../../common/rpc.ts';
import { unreadTaskRooms } from '../../org/chats/stores/unread-rooms.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { Services } from '../../services.ts';
import { lineReceipts } from '../../sync/line-receipts.ts';
import { openCompanyRoom } from '../../sync/members/open-company-room.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import type { Handler } from '../registrar.ts';
import { listColleagueChats } from './colleagues/list-colleague-chats.ts';

export const listChats: Handler<'chats.list'> = (params, context) => {
  const { services, scope } = context;
  const { colleague, access, summary } = chatCallerOf(context);
  if (colleague) return listColleagueChats(services, colleague);
  const chats = services.chats.list({ ...params });
  return isAgentOrScript(scope) ? chats.filter(({ id }) => access(id)).map(summary) : chats;
};

export const getChat: Handler<'chats.get'> = (params, context) => {
  const caller = chatCallerOf(context);
  return caller.summary(context.services.chats.summary(caller.reads(params.id).chat.id));
};

export const openThread: Handler<'chats.thread'> = async (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  const { taskId } = params;
  // Asked first, because the room's own answer for a missing task differs from that for a hidden one.
  if (caller.colleague && !colleagueCanSeeTask(services.db, caller.id, { id: taskId }))
    throwNotFound('Task', { taskId });
  const roomId = (await openCompanyRoom(services, taskId)) ?? ensureTaskRoom(services, taskId, caller.id).id;
  return caller.summary(services.chats.summary(roomId));
};

export const listThreadNews: Handler<'chats.threadNews'> = (_, context) =>
  unreadTaskRooms(context.services.db, chatCallerOf(context).id);

export const markChatRead: Handler<'chats.markRead'> = (params, context) => {
  const caller = chatCallerOf(context);
  const { chat, member } = caller.reads(params.id);
  const seq = readMark(params, context.services, chat.id);
  if (seq !== undefined && (!caller.colleague || member)) context.services.chats.markRead(chat.id, caller.id, seq);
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

export const getReceipts: Handler<'sync.receipts'> = (params, { services }) => {
  const chat = services.chats.get(params.conversationId);
  return chat ? lineReceipts(services, chat.id, params.ids) : {};
};
