import { directPairOf, isDirectChat } from '../../../common/chats/direct-pair.ts';
import { agentIdsOf, hasMember, leadIdOf, memberKindOf } from '../../../common/chats/members.ts';
import { OstrelError } from '../../../common/errors.ts';
import { humanId, isHumanId } from '../../../common/ids.ts';
import type { Conversation, Member } from '../../../common/records/conversation.ts';
import type { StatusLine } from '../../../common/records/message.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import type { ConversationStore } from '../../storage/chats/conversation-store.ts';
import { refuseFromOtherSide } from '../../sync/members/chat-sides.ts';
import { refuseOnCompanyChat } from '../../visibility/company-chats.ts';
import { seeToLeft } from '../taken-away/left-chat.ts';
import { hideUnseenQuotes } from '../task-rooms/quotes.ts';
import { chooseLead } from './choose-lead.ts';
import { requireActivePerson, requireAgent } from './member-checks.ts';

export interface MemberChanges {
  add?: readonly string[];
  remove?: readonly string[];
  lead?: string;
}

export function setMembers(
  services: Services,
  chat: Conversation,
  changes: MemberChanges,
  actor: string,
  quiet: boolean,
): void {
  refuseOnCompanyChat(services, chat.id);
  const leadBefore = services.chats.lead(chat.id);
  const lines = applyMemberChanges(services, chat, changes, actor);
  const { lead } = changes;
  if (lead !== undefined && lead !== leadBefore && lead === services.chats.lead(chat.id)) {
    const text = `${services.chats.nameOf(lead)} leads this chat now`;
    lines.push({ type: 'lead_changed', text, details: { memberId: lead, by: actor } });
  }
  if (quiet || lines.length === 0) services.chats.emitConversation(chat.id);
  else for (const line of lines) services.chats.status(chat.id, line, { authorId: actor });
}

/** Adds and removes members and settles the lead, all or nothing. Gives the status lines that tell of it. */
function applyMemberChanges(
  services: Services,
  chat: Conversation,
  changes: MemberChanges,
  actor: string,
): StatusLine[] {
  const store = services.chats.conversationStore;
  return services.db.tx(() => {
    const before = store.members(chat.id);
    const lines: StatusLine[] = [];
    const joining = [...new Set(changes.add)].filter((id) => !hasMember(before, id));
    hideUnseenQuotes(services, chat.id, joining);
    for (const memberId of joining) {
      addMember(services, chat, memberId, actor);
      const takeover = memberId === humanId && chat.settings.peopleChat;
      const details = { memberId, by: actor, ...(takeover && { takeover }) };
      lines.push({ type: 'member_added', text: `Added ${services.chats.nameOf(memberId)}`, details });
    }
    const leaving = (changes.remove ?? []).filter((id) => store.leave(chat.id, id, services.clock.now()));
    for (const memberId of leaving) {
      const details = { memberId, by: actor };
      lines.push({ type: 'member_removed', text: `Removed ${services.chats.nameOf(memberId)}`, details });
    }
    if (chat.settings.peopleChat && services.chats.isMember(chat.id, humanId)) {
      delete chat.settings.peopleChat;
      store.update(chat);
    }
    recheckDirectChat(store, chat, before, (id) => services.chats.nameOf(id));
    settleLead(services, chat, changes.lead);
    for (const memberId of leaving) seeToLeft(services, { chatId: chat.id, memberId, by: actor });
    return lines;
  });
}

function addMember(services: Services, chat: Conversation, memberId: string, actor: string): void {
  const kind = memberKindOf(memberId);
  if (kind !== 'external' && isDirectChat(chat)) {
    const details = { conversationId: chat.id, reason: 'direct' };
    throw new OstrelError('conflict', directChatLimitText(actor), { details });
  }
  if (kind === 'agent') {
    requireAgent(services, memberId);
    refuseFromOtherSide(services, chat.id, memberId);
  }
  if (kind === 'human' && memberId !== humanId) requireActivePerson(services, memberId);
  services.chats.conversationStore.upsertMember({
    conversationId: chat.id,
    memberId,
    kind,
    role: 'member',
    // People start with everything read; an agent reads what was said before it came.
    readSeq: kind === 'human' ? chat.lastSeq : 0,
    joinedAt: afterAllLines(services, chat.id),
  });
}

/** Who joins by a slow clock would read what was said before. A clock that is more than a day ahead is not followed. */
function afterAllLines({ db, clock }: Services, chatId: string): number {
  const now = clock.now();
  const sql = 'SELECT max(created_at) + 1 AS at FROM messages WHERE conversation_id = ? AND created_at BETWEEN ? AND ?';
  return db.get<{ at: number | null }>(sql, [chatId, now + 1, now + dayMs])?.at ?? now;
}

export function directChatLimitText(actor: string): string {
  return isHumanId(actor)
    ? 'A 1:1 stays two. For more people, start a group with them.'
    : 'This 1:1 stays between the two of us. For more people I start a group with chat.create; a colleague I talk to in my own 1:1 with them (chat.direct).';
}

function settleLead(services: Services, chat: Conversation, asked: string | undefined): void {
  const store = services.chats.conversationStore;
  const members = store.members(chat.id);
  const agentIds = agentIdsOf(members);
  if (asked !== undefined && !agentIds.includes(asked)) {
    const text = `${services.chats.nameOf(asked)} is not an agent in this chat, and cannot lead it.`;
    throw new OstrelError('conflict', text, { details: { conversationId: chat.id, memberId: asked } });
  }
  const explicit = asked ?? leadIdOf(members);
  const lead = chooseLead({ agentIds, createdBy: chat.createdBy, explicit, agents: services.agents });
  for (const { memberId, role } of members) {
    const leads = memberId === lead;
    if (leads !== (role === 'lead')) store.setRole(chat.id, memberId, leads ? 'lead' : 'member');
  }
}

/** After member changes: a one-to-one chat that lost one of its two is an ordinary chat, named after who left. */
function recheckDirectChat(
  store: ConversationStore,
  chat: Conversation,
  membersBefore: readonly Member[],
  nameOf: (memberId: string) => string,
): void {
  if (!chat.settings.direct) return;
  const pair = directPairOf(chat.settings, membersBefore);
  const members = store.members(chat.id);
  const gone = pair?.find((id) => !hasMember(members, id));
  if (pair && gone === undefined) {
    if (!chat.settings.directPair) store.update({ ...chat, settings: { ...chat.settings, directPair: pair } });
    return;
  }
  const title = gone !== undefined && !chat.title.trim() && members.length < 2 ? nameOf(gone) : chat.title;
  const settings = { ...chat.settings, direct: undefined, directPair: undefined, wasDirect: true };
  store.update({ ...chat, title, settings });
}
