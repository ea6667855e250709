import { chatNotesMethods } from '../../../common/methods/chat-notes.ts';
import { chatMethods } from '../../../common/methods/chats.ts';
import { registrar } from '../registrar.ts';
import { archiveChat, changeMembers, deleteChat, unarchiveChat, updateChat } from './change-chats.ts';
import { getNotes, getNotesMeta, saveNotes } from './chat-notes.ts';
import { exportChosenChats, writesToDir } from './export-chats.ts';
import { getChat, getReceipts, listChats, listThreadNews, markChatRead, openThread } from './read-chats.ts';
import { searchChats } from './search-chats.ts';
import { createChat, directChat } from './start-chat.ts';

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
