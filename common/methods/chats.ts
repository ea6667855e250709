import type { ChatExport, LineReceipt, SearchHit } from '../chats/method-answers.ts';
import { is } from '../fields/is.ts';
import type { ChatSummary, Conversation, Member } from '../records/conversation.ts';
import { maxChatTitle } from '../written-limits.ts';
import { chatSettingsField } from './chat-settings-field.ts';
import { bodyField } from './line-fields.ts';
import { longList, method, reading, skip } from './method.ts';

const id = is.id;

export const chatMethods = {
  'chats.list': longList<ChatSummary>().takes('Lists the chats with their members, last lines and unread counts.', {
    includeHidden: is.boolean.maybe(),
    search: is.text(200, { allowEmpty: true }).bounded().maybe(),
  }),
  'chats.get': reading<ChatSummary>().takes('Gives one chat with its members, last line and unread count.', { id }),
  'chats.create': method<Conversation>().takesOnly(
    'Starts a chat with agents and colleagues, and posts its first line when one is given.',
    {
      title: is.text(maxChatTitle, { allowEmpty: true }).bounded().maybe(),
      room: is.field<true>({ enum: [true] }, () => true).maybe(),
      agentIds: is.ids(50).bounded().unlisted(),
      spaceId: id.maybe(),
      firstMessage: bodyField.maybe().words(),
      people: is.ids(50).bounded().maybe(),
    },
  ),
  'chats.direct': method<ChatSummary>().takesOnly(
    'Opens the one-to-one chat with an agent or a colleague, and makes it when there is none.',
    { memberId: id },
  ),
  'chats.update': method<Conversation>().takesOnly(
    'Renames or pins a chat, or changes its settings; a setting given as null is removed.',
    {
      id,
      title: is.text(maxChatTitle).bounded().maybe(),
      pinned: is.boolean.maybe(),
      settings: chatSettingsField.maybe(),
      ofAgent: id.maybe().about('Of the settings by agent, this one has what is given, and the others keep theirs.'),
    },
  ),
  // Of the company's tasks, its own PC makes the room.
  'chats.thread': reading<ChatSummary>().takesOnly("Gives a task's room, and makes it when there is none.", {
    taskId: id,
  }),
  'chats.threadNews': reading<string[]>().takes('Lists the task rooms in which the caller has unread lines.'),
  'chats.members': method<Member[]>().takes(
    'Adds and removes members of a chat or names its lead, and gives its members.',
    {
      id,
      add: is.ids(50).bounded().maybe(),
      remove: is.memberIds(50).bounded().maybe(),
      lead: is.agentId.orNull(),
    },
  ),
  'chats.archive': method().takes('Archives a chat.', { id }),
  'chats.unarchive': method().takes('Brings an archived chat back.', { id }),
  'chats.delete': method().takes('Deletes a chat with all its lines; its tasks stay.', { id }),
  'chats.markRead': method().takes('Marks a chat as read up to a line, named by its number or its id.', {
    id,
    seq: is.integer(0).bounded().maybe(),
    messageId: id.maybe(),
  }),
  'chats.search': reading<SearchHit[]>().takes(
    'Searches the lines of all chats, or of one; the best matches come first.',
    {
      text: is.text(200).bounded(),
      conversationId: id.maybe(),
      limit: is.integer(1, 100).bounded().maybe(),
      skip,
    },
  ),
  'chats.export': method<ChatExport>().takesOnly(
    'Writes chats with their lines and attachments into a folder of plain files.',
    {
      conversationIds: is.ids(500).bounded().unlisted(),
      dir: is.text(1024).bounded().maybe(),
    },
  ),
  'sync.receipts': reading<Record<string, LineReceipt>>().takesOnly(
    'Tells for lines of a chat which other devices hold them and which members can see them.',
    { conversationId: id, ids: is.ids(200).bounded() },
  ),
};
