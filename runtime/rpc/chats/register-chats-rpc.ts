import { isAbsolute, resolve } from 'node:path';
import type { SearchHit } from '../../../common/chats/method-answers.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import type { Part } from '../../../common/list-part.ts';
import { chatNotesMethods } from '../../../common/methods/chat-notes.ts';
import { chatMethods } from '../../../common/methods/chats.ts';
import { callingAgentId, isScript } from '../../../common/rpc.ts';
import { exportChats } from '../../org/chats/export/export-chats.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import { type ChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { seenPart } from '../../visibility/seen-part.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { type Handler, registrar } from '../registrar.ts';
import { archiveChat, changeMembers, deleteChat, unarchiveChat, updateChat } from './change-chats.ts';
import { getNotes, getNotesMeta, saveNotes } from './chat-notes.ts';
import { getChat, getReceipts, listChats, listThreadNews, markChatRead, openThread } from './read-chats.ts';
import { createChat, directChat } from './start-chat.ts';

const writesToDir: AgentNeed = ({ dir }) => (typeof dir === 'string' ? { capability: 'write', path: dir } : 'open');

const exportChosenChats: Handler<'chats.export'> = (params, { services }) => {
  const { conversationIds } = params;
  if (conversationIds.length === 0) rejectParam('conversationIds', 'at least one chat id');
  const { dir } = params;
  if (dir !== undefined && (!isAbsolute(dir) || dir.includes('\0'))) rejectParam('dir', 'an absolute folder path');
  return exportChats(services, { conversationIds, dir: dir && resolve(dir) });
};

const searchChats: Handler<'chats.search'> = (params, context) => {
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

export const registerChatsRpc = registrar(
  { ...chatMethods, ...chatNotesMethods },
  {
    'chats.list': { agent: 'open', script: true, colleague: 'member', run: listChats },
    'chats.get': { agent: 'open', script: true, colleague: 'member', external: true, run: getChat },
    'chats.create': { agent: 'open', colleague: 'member', run: createChat },
    'chats.direct': { agent: 'open', run: directChat, forColleague: directChat },
    'chats.update': { agent: 'open', run: updateChat },
    'chats.thread': { agent: 'open', colleague: 'member', run: openThread },
    'chats.threadNews': { agent: 'open', colleague: 'member', run: listThreadNews },
    'chats.members': { agent: 'open', colleague: 'member', run: changeMembers },
    'chats.archive': { agent: 'open', run: archiveChat },
    'chats.unarchive': { agent: 'open', run: unarchiveChat },
    'chats.delete': { agent: 'open', secure: true, run: deleteChat },
    'chats.markRead': { agent: 'open', colleague: 'member', run: markChatRead },
    'chats.search': { agent: 'open', script: true, colleague: 'member', run: searchChats },
    'chats.export': { agent: writesToDir, script: 'settings', secure: true, run: exportChosenChats },
    'notes.get': { agent: 'open', script: true, colleague: 'member', run: getNotes },
    'notes.meta': { agent: 'open', script: true, colleague: 'member', run: getNotesMeta },
    'notes.save': { agent: 'open', colleague: 'member', words: ['text'], run: saveNotes },
    'sync.receipts': { agent: 'open', run: getReceipts },
  },
);
