import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { directChatIdOf, openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { Services } from '../../services.ts';
import { classifyMembers, requireAgentInSpaces, requireStartChats } from '../../visibility/person-rights.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import type { Handler } from '../registrar.ts';
import { postAgentLine } from './messages/agent-line.ts';

export const createChat: Handler<'chats.create'> = (params, context) => {
  const { services } = context;
  const { chats } = services;
  const { id: createdBy, person } = chatCallerOf(context);
  if (person) requireStartChats(person);
  const { agentIds, people = [] } = params;
  const who = person
    ? personsChatMembers(services, person, [...agentIds, ...people])
    : { agentIds, people, spaceId: params.spaceId };
  const { title, room, firstMessage: body = '' } = params;
  const settings = room ? { room } : {};

  // An agent's first line is its own, so it joins the chat.
  const speaker = body.trim() ? callingAgentId(context.scope) : undefined;
  if (speaker) who.agentIds.push(speaker);
  const id = services.db.tx(() => {
    const { id } = chats.create({ ...who, title, settings, createdBy });
    if (speaker) postAgentLine(services, id, speaker, { body });
    else if (body.trim()) chats.send({ conversationId: id, authorId: createdBy, body });
    return id;
  });
  rememberLastChat(context, id);
  return person ? { ...chats.require(id), createdBy: humanId, settings } : chats.require(id);
};

/** The owner is in a colleague's chat only when named. */
function personsChatMembers(services: Services, person: Person, ids: string[]) {
  const { agentIds, people, owner } = classifyMembers(services, person, ids);
  if (agentIds.length === 0 && people.length === 0 && !owner) rejectParam('agentIds', 'at least one agent or person');
  return { agentIds, people: [person.id, ...people], humans: owner };
}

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
