import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId, isHumanId, isPersonId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { directChatIdOf, openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { Services } from '../../services.ts';
import { classifyMembers, requireAgentInSpaces, requireStartChats } from '../../visibility/colleague-chat-rights.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import type { Handler } from '../registrar.ts';
import { postAgentLine } from './messages/agent-line.ts';

export const createChat: Handler<'chats.create'> = (params, context) => {
  const { services } = context;
  const { chats } = services;
  const caller = chatCallerOf(context);
  const { id: createdBy, colleague } = caller;
  if (colleague) requireStartChats(colleague);
  const { agentIds, people = [] } = params;
  const who = colleague
    ? colleaguesChatMembers(services, colleague, [...agentIds, ...people])
    : { agentIds, ...peopleWith(createdBy, people), spaceId: params.spaceId };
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
  return colleague ? { ...caller.summary(chats.summary(id)), settings } : chats.require(id);
};

/** Whoever begins a chat is in it, and the owner in a partner's only when named. */
function peopleWith(by: string, people: string[]) {
  return isPersonId(by) ? { people: [by, ...people], humans: people.includes(humanId) } : { people };
}

/** The owner is in a colleague's chat only when named. */
function colleaguesChatMembers(services: Services, colleague: Person, ids: string[]) {
  const { agentIds, people, owner } = classifyMembers(services, colleague, ids);
  if (agentIds.length === 0 && people.length === 0 && !owner) rejectParam('agentIds', 'at least one agent or person');
  return { agentIds, people: [colleague.id, ...people], humans: owner };
}

export const directChat: Handler<'chats.direct'> = (params, context) => {
  const { services } = context;
  const caller = chatCallerOf(context);
  // A colleague's call has passed no schema.
  rejectUnknownParams(sentOf(params), ['memberId']);
  const memberId = caller.real(params.memberId);

  if (memberId === caller.id) rejectParam('memberId', 'someone other than you');
  if (caller.colleague && !directChatIdOf(services, caller.id, memberId)) {
    requireStartChats(caller.colleague);
    if (!isHumanId(memberId)) requireAgentInSpaces(services, caller.colleague, memberId, { agentId: memberId });
  }

  const chatId = openDirectChat(services, caller.id, memberId);
  services.chats.unarchive(chatId);
  rememberLastChat(context, chatId);
  return caller.summary(services.chats.summary(chatId));
};
