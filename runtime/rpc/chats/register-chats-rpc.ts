import { isAbsolute, resolve } from 'node:path';
import { lastActivity } from '../../../common/chats/chat-list-rules.ts';
import type { SearchHit } from '../../../common/chats/method-answers.ts';
import {
  type OwnInChat,
  ownChoices,
  ownInChat,
  ownInChatPatch,
  withoutOwn,
  withoutOwnChoices,
} from '../../../common/chats/own-in-chat.ts';
import { dropUndefined, type EachField } from '../../../common/columns.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { humanId, isHumanId, isPersonId } from '../../../common/ids.ts';
import type { Part } from '../../../common/list-part.ts';
import { chatNotesMethods } from '../../../common/methods/chat-notes.ts';
import { chatMethods } from '../../../common/methods/chats.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { ChatNotes } from '../../../common/records/chat-notes.ts';
import type { ChatSummary, Conversation, Member } from '../../../common/records/conversation.ts';
import type { Person } from '../../../common/records/person.ts';
import { callingAgentId, isAgentOrScript, isScript } from '../../../common/rpc.ts';
import { changeChatNotes, chatNotes } from '../../org/chats/chat-notes.ts';
import { directChatIdOf, openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { withEntriesOf } from '../../org/chats/entries-of-agent.ts';
import { exportChats } from '../../org/chats/export/export-chats.ts';
import { refuseArchivedAgents } from '../../org/chats/member-checks.ts';
import { removeInSteps } from '../../org/chats/remove-in-steps.ts';
import { unreadTaskRooms } from '../../org/chats/stores/unread-rooms.ts';
import { setChatParent } from '../../org/chats/sub-chats.ts';
import { ensureTaskRoom } from '../../org/task-rooms/task-room.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import type { Services } from '../../services.ts';
import { lineReceipts } from '../../sync/line-receipts.ts';
import { openCompanyRoom } from '../../sync/members/open-company-room.ts';
import { ceoSeesChat } from '../../visibility/ceo-chats.ts';
import { type ChatAccess, colleagueChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { chatTitleOf } from '../../visibility/chat-title-of.ts';
import { chatSummaryForColleague } from '../../visibility/chats-for-others.ts';
import { classifyMembers, requireAgentInSpaces, requireStartChats } from '../../visibility/colleague-chat-rights.ts';
import { colleagueCanSeeTask } from '../../visibility/readable-tasks.ts';
import { seenPart } from '../../visibility/seen-part.ts';
import { type ChatCallerView, chatCallerOf, colleagueChatView } from '../callers/chat-caller.ts';
import { rememberLastChat } from '../callers/last-chat.ts';
import { personOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';
import { postAgentLine } from './messages/agent-line.ts';

const createChat: Handler<'chats.create'> = (params, context) => {
  const { services } = context;
  const { chats } = services;
  const caller = chatCallerOf(context);
  const { id: createdBy, colleague } = caller;
  if (colleague) requireStartChats(colleague);
  const { agentIds, people = [] } = params;
  const who = colleague
    ? colleaguesChatMembers(services, colleague, [...agentIds, ...people])
    : { agentIds, ...peopleWith(createdBy, people), spaceId: params.spaceId };
  refuseArchivedAgents(services, who.agentIds);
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

const directChat: Handler<'chats.direct'> = (params, context) => {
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
  services.chats.unarchive(chatId, personOfCall(context));
  rememberLastChat(context, chatId);
  return caller.summary(services.chats.summary(chatId));
};

const listChats: Handler<'chats.list'> = (params, context) => {
  const { services, scope } = context;
  const { colleague, access, summary } = chatCallerOf(context);
  if (colleague) return listColleagueChats(services, colleague);
  const chats = services.chats.list({ ...params });
  return isAgentOrScript(scope) ? chats.filter(({ id }) => access(id)).map(summary) : chats;
};

const getChat: Handler<'chats.get'> = (params, context) => {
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

const listThreadNews: Handler<'chats.threadNews'> = (_, context) =>
  unreadTaskRooms(context.services.db, chatCallerOf(context).id);

const markChatRead: Handler<'chats.markRead'> = (params, context) => {
  const caller = chatCallerOf(context);
  const { chat, member } = caller.reads(params.id);
  const seq = readMark(params, context.services, chat.id);
  if (seq !== undefined && (!caller.colleague || member)) context.services.chats.markRead(chat.id, caller.id, seq);
  rememberLastChat(context, chat.id);
  return { ok: true };
};

const getReceipts: Handler<'sync.receipts'> = (params, { services }) => {
  const chat = services.chats.get(params.conversationId);
  return chat ? lineReceipts(services, chat.id, params.ids) : {};
};

export const getNotes: Handler<'notes.get'> = async ({ conversationId }, context) => {
  const caller = notesReader(chatCallerOf(context), conversationId);
  return asSeenBy(caller, await chatNotes(context.services, conversationId));
};

const getNotesMeta: Handler<'notes.meta'> = async (params, context) => {
  const { text, ...meta } = await getNotes(params, context);
  return { ...meta, size: text.length };
};

export const saveNotes: Handler<'notes.save'> = async ({ conversationId, text, onlyOver }, context) => {
  const caller = notesReader(chatCallerOf(context), conversationId);
  const change = { conversationId, by: caller.id, readsMasked: !isHumanId(caller.id), text, onlyOver };
  return asSeenBy(caller, await changeChatNotes(context.services, change));
};

const updateChat: Handler<'chats.update'> = (params, context) => {
  const { services, scope } = context;
  const { id, title, pinned, settings: given = {}, ofAgent } = params;
  const patch = ofAgent ? withEntriesOf(ofAgent, services.chats.require(id).settings, given) : given;

  if (scope.kind === 'device' && 'hiddenFromList' in patch) {
    const details = { param: 'settings.hiddenFromList' };
    throw new OstrelError('forbidden', 'Hiding a chat is only possible on the PC.', { details });
  }
  const { parentId, ...settings } = patch;
  const person = personOfCall(context);
  if ('parentId' in patch) setChatParent(services, id, parentId ?? null, person);
  const shown = (chat: Conversation) => ({ ...chat, settings: withoutOwn(chat.settings) });
  if (person === humanId) return shown(services.chats.update(id, { title, pinned, settings }, person));
  // The chat's are the owner's.
  const before = ownInChat(services.chats.require(id).settings, person);
  const own = {
    archivedAt: before.archivedAt,
    parentId: before.parentId,
    pinned: pinned ?? before.pinned,
    ...ownChoices({ ...before, ...settings }),
    at: undefined,
  } satisfies EachField<OwnInChat>;
  const companys = { ...withoutOwnChoices(settings), ...ownInChatPatch(person, own) };
  return shown(services.chats.update(id, { title, settings: companys }, person));
};

const archiveChat: Handler<'chats.archive'> = ({ id }, context) => {
  context.services.chats.archive(id, personOfCall(context));
  return { ok: true };
};

const unarchiveChat: Handler<'chats.unarchive'> = ({ id }, context) => {
  context.services.chats.unarchive(id, personOfCall(context));
  return { ok: true };
};

const deleteChat: Handler<'chats.delete'> = async ({ id }, { services }) => {
  await removeInSteps(services, services.chats.require(id));
  return { ok: true };
};

export const changeMembers: Handler<'chats.members'> = (params, context) => {
  const { colleague } = chatCallerOf(context);
  if (colleague) return changeMembersAsColleague(context.services, colleague, params);
  const { id, add, remove, lead } = params;
  refuseArchivedAgents(context.services, add ?? []);
  return context.services.chats.setMembers(id, { add, remove, lead: lead ?? undefined }, personOfCall(context));
};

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

  const memberId = caller.colleague && caller.colleague.role !== 'ceo' ? caller.id : callingAgentId(context.scope);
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
    'notes.save': { agent: 'open', colleague: 'member', run: saveNotes },
    'sync.receipts': { agent: 'open', run: getReceipts },
  },
);

function notesReader(caller: ChatCallerView, conversationId: string): ChatCallerView {
  if (caller.colleague && !caller.access(conversationId)) {
    throw new OstrelError('forbidden', 'Only people in this chat open its notes.', { details: { conversationId } });
  }
  caller.reads(conversationId);
  return caller;
}

function asSeenBy(caller: ChatCallerView, notes: ChatNotes): ChatNotes {
  const { conversationId, text, version, updatedAt, updatedBy } = notes;
  const by = updatedBy && caller.view(updatedBy);
  const view = { conversationId, text, version, updatedAt, updatedBy: by } satisfies EachField<ChatNotes>;
  return dropUndefined<ChatNotes>(view);
}

function readMark(
  { messageId, seq }: ParamsOf<'chats.markRead'>,
  { chats }: Services,
  chatId: string,
): number | undefined {
  if (messageId === undefined) return seq ?? rejectParam('seq', 'a number');
  const line = chats.message(messageId);
  return line?.conversationId === chatId ? line.seq : undefined;
}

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

function changeMembersAsColleague(services: Services, colleague: Person, params: ParamsOf<'chats.members'>): Member[] {
  const caller = colleagueChatView(services, colleague);
  const { chat } = caller.reads(params.id);
  const { add = [], remove: named = [], lead } = params;
  const remove = named.map(caller.real);

  const onlyLeaves = remove.length === 1 && remove[0] === colleague.id && add.length === 0 && lead === undefined;
  if (!onlyLeaves) checkMayChange(services, colleague, chat, remove);
  const { agentIds, people, owner } = classifyMembers(services, colleague, add);
  refuseArchivedAgents(services, agentIds);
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
