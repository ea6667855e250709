import { chatTitleFor } from '../../../common/chats/chat-title.ts';
import { isDirectChat } from '../../../common/chats/direct-pair.ts';
import { humanId } from '../../../common/ids.ts';
import type { PersonChatRow } from '../../../common/methods/people.ts';
import type { Services } from '../../services.ts';
import { chatsLeftByPerson, chatsOfPerson } from '../../storage/people-store.ts';
import { ceoSeesChat } from '../../visibility/ceo-chats.ts';
import { peopleFor } from '../../visibility/company-lists.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { readerOfCall } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';
import { managedPersonId, personAnswer } from './managed-person.ts';

export const listPeople: Handler<'people.list'> = (_, context) => {
  const caller = chatCallerOf(context);
  return peopleFor(context.services, readerOfCall(context)).map((person) => personAnswer(caller, person));
};

export const listChatsOfPerson: Handler<'people.chats'> = (params, context) => {
  const { services } = context;
  const { db, chats, people } = services;
  const caller = chatCallerOf(context);
  const { id } = people.require(managedPersonId(services, caller, params.id));

  const current = [...chatsOfPerson(db, id)].map((chatId) => chatRow(services, id, chatId));
  const left = chatsLeftByPerson(db, id)
    .filter((chatId) => !chats.isMember(chatId, humanId))
    .map((chatId): PersonChatRow => ({ ...chatRow(services, id, chatId), left: true }));
  const isOpenToCaller = (row: PersonChatRow) =>
    !caller.colleague || !row.withOwner || chats.isMember(row.id, caller.id) || ceoSeesChat(db, row.id);
  return [...current, ...left].filter(isOpenToCaller);
};

function chatRow({ chats, people, agents }: Services, personId: string, chatId: string): PersonChatRow {
  const chat = chats.require(chatId);
  const memberIds = chats.conversationStore.members(chatId, true).map(({ memberId }) => memberId);
  const nameOf = (memberId: string) => people.nameOf(memberId) ?? agents.get(memberId)?.name;
  return {
    id: chatId,
    title: chat.title.trim() || chatTitleFor(chat, chats.members(chatId), personId, nameOf),
    members: memberIds.map((memberId) => nameOf(memberId) ?? 'Former member'),
    withOwner: memberIds.includes(humanId),
    ...(isDirectChat(chat) && { direct: true }),
  };
}

export const listPersonAudit: Handler<'people.audit'> = (params, context) => {
  const caller = chatCallerOf(context);
  const id = managedPersonId(context.services, caller, params.id);
  const entries = context.services.people.audit(id, params.limit, params.skip);
  return entries.map((entry) => ({ ...entry, actor: caller.view(entry.actor) }));
};
