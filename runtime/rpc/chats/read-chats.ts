import { isAbsolute, resolve } from 'node:path';
import type { SearchHit } from '../../../common/chats/method-answers.ts';
import { throwNotFound } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import type { Part } from '../../../common/list-part.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { ChatSummary } from '../../../common/records/conversation.ts';
import type { Person } from '../../../common/records/person.ts';
import { callingAgentId, isAgentOrScript, isScript } from '../../../common/rpc.ts';
import { exportChats } from '../../org/chats/export/export-chats.ts';
import { unreadTaskRooms } from '../../org/chats/stores/unread-rooms.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import type { Services } from '../../services.ts';
import { lineReceipts } from '../../sync/line-receipts.ts';
import { openCompanyRoom } from '../../sync/members/open-company-room.ts';
import { type ChatAccess, colleagueChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { chatSummaryForColleague } from '../../visibility/chats-for-others.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { seenPart } from '../../visibility/seen-part.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import type { Handler } from '../registrar.ts';

export const listChats: Handler<'chats.list'> = (params, context) => {
  const { services, scope } = context;
  const { colleague, access, summary } = chatCallerOf(context);
  if (colleague) return listColleagueChats(services, colleague);
  const chats = services.chats.list({ ...params });
  return isAgentOrScript(scope) ? chats.filter(({ id }) => access(id)).map(summary) : chats;
};

const lastActivity = (chat: ChatSummary) => chat.lastMessageAt ?? chat.createdAt;

/** Archived chats too, and by recency alone: what the owner has pinned or hidden is the owner's matter. */
function listColleagueChats(services: Services, { id, role }: Person): ChatSummary[] {
  return services.chats
    .list({ includeHidden: true, forMember: role === 'ceo' ? undefined : id })
    .flatMap((chat) => {
      const access = chat.settings.system ? undefined : colleagueChatAccess(services.db, id, chat.id);
      return access ? chatSummaryForColleague(services, id, chat, access) : [];
    })
    .sort((a, b) => lastActivity(b) - lastActivity(a));
}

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

export const writesToDir: AgentNeed = ({ dir }) =>
  typeof dir === 'string' ? { capability: 'write', path: dir } : 'open';

export const exportChosenChats: Handler<'chats.export'> = (params, { services }) => {
  const { conversationIds } = params;
  if (conversationIds.length === 0) rejectParam('conversationIds', 'at least one chat id');
  const { dir } = params;
  if (dir !== undefined && (!isAbsolute(dir) || dir.includes('\0'))) rejectParam('dir', 'an absolute folder path');
  return exportChats(services, { conversationIds, dir: dir && resolve(dir) });
};
