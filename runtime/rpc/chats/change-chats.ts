import { OstrelError } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId, isHumanId, isPersonId } from '../../../common/ids.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { Conversation, Member } from '../../../common/records/conversation.ts';
import type { Person } from '../../../common/records/person.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { directChatIdOf, openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { removeInSteps } from '../../org/chats/remove-in-steps.ts';
import { setChatParent } from '../../org/chats/sub-chats.ts';
import type { Services } from '../../services.ts';
import { ceoSeesChat } from '../../visibility/ceo-chats.ts';
import { classifyMembers, requireAgentInSpaces, requireStartChats } from '../../visibility/colleague-chat-rights.ts';
import { chatCallerOf, colleagueChatView } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import { personOfCall } from '../callers/person-of-call.ts';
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

export const updateChat: Handler<'chats.update'> = (params, context) => {
  const { services, scope } = context;
  const { id, title, pinned, settings: patch = {} } = params;

  if (scope.kind === 'device' && 'hiddenFromList' in patch) {
    const details = { param: 'settings.hiddenFromList' };
    throw new OstrelError('forbidden', 'Hiding a chat is only possible on the PC.', { details });
  }
  const { parentId, ...settings } = patch;
  if ('parentId' in patch) setChatParent(services, id, parentId ?? null, personOfCall(context));
  return services.chats.update(id, { title, pinned, settings }, personOfCall(context));
};

export const archiveChat: Handler<'chats.archive'> = ({ id }, { services }) => {
  services.chats.archive(id);
  return { ok: true };
};

export const unarchiveChat: Handler<'chats.unarchive'> = ({ id }, { services }) => {
  services.chats.unarchive(id);
  return { ok: true };
};

export const deleteChat: Handler<'chats.delete'> = async ({ id }, { services }) => {
  await removeInSteps(services, services.chats.require(id));
  return { ok: true };
};

export const changeMembers: Handler<'chats.members'> = (params, context) => {
  const { colleague } = chatCallerOf(context);
  if (colleague) return changeMembersAsColleague(context.services, colleague, params);
  const { id, add, remove, lead } = params;
  return context.services.chats.setMembers(id, { add, remove, lead: lead ?? undefined }, personOfCall(context));
};

function changeMembersAsColleague(services: Services, colleague: Person, params: ParamsOf<'chats.members'>): Member[] {
  const caller = colleagueChatView(services, colleague);
  const { chat } = caller.reads(params.id);
  const { add = [], remove: named = [], lead } = params;
  const remove = named.map(caller.real);

  const onlyLeaves = remove.length === 1 && remove[0] === colleague.id && add.length === 0 && lead === undefined;
  if (!onlyLeaves) checkMayChange(services, colleague, chat, remove);
  const { agentIds, people, owner } = classifyMembers(services, colleague, add);
  if (lead) requireAgentInSpaces(services, colleague, lead);

  const changes = { add: [...agentIds, ...people, ...(owner ? [humanId] : [])], remove, lead: lead ?? undefined };
  return services.chats.setMembers(chat.id, changes, colleague.id).map(caller.member);
}

function checkMayChange({ db, chats }: Services, colleague: Person, chat: Conversation, remove: string[]): void {
  if (chat.createdBy === colleague.id) return;
  if (colleague.role === 'ceo' && ceoSeesChat(db, chat.id)) {
    if (remove.includes(humanId)) throw new OstrelError('forbidden', 'The owner leaves chats only by himself.');
  } else if (!isPersonId(chat.createdBy) || chats.isMember(chat.id, chat.createdBy)) {
    throw new OstrelError('forbidden', 'Only the one who started this chat changes its members. You can leave it.');
  }
}
