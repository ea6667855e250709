import type { CallScope } from '../../../common/methods/calls.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { CallRole, LiveCallState } from '../../../common/records/call.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { ensureCallsChat } from '../../calls/log/call-chat.ts';
import { ownAgents } from '../../org/agents/own-agents.ts';
import { onlyPartner } from '../../org/chats/direct/only-partner.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { Services } from '../../services.ts';

/** Who a call is for, and in which chat it runs. */
export interface CallPlan {
  conversationId: string;
  scope: LiveCallState['scope'];
  lead?: string;
  roles?: Record<string, CallRole>;
  /** Colleagues to ring into it. */
  people: string[];
}

export function callPlan(services: Services, conversationId: string, scope?: CallScope): CallPlan {
  const inChat: CallPlan = { conversationId, scope: 'chat', people: partnerIn(services, conversationId) };
  if (scope?.kind === 'system') {
    const agents = ownAgents(services);
    const lead = companyLead(agents);
    if (!lead) return inChat;
    const roles = Object.fromEntries(agents.map(({ id }) => [id, id === lead ? 'in' : 'listening'] as const));
    return { conversationId: ensureCallsChat(services, lead), scope: 'system', lead, roles, people: [] };
  }
  if (scope?.kind !== 'pick') return inChat;
  const agents = services.agents.list();

  const picked = [...new Set(scope.members)];
  const own = picked.filter((id) => agents.some((agent) => agent.id === id));
  const people = picked.filter((id) => !own.includes(id) && id !== services.pcs.person());
  const [lead] = own;
  if (!lead) {
    // People alone, called from nowhere: the chat with the first of them.
    const [first] = people;
    const place = conversationId || (first ? openDirectChat(services, services.pcs.person(), first) : '');
    return { conversationId: place, scope: 'chat', people };
  }
  const { chats } = services;
  const isHere = conversationId !== '' && [...own, ...people].every((id) => chats.isMember(conversationId, id));
  const place = isHere
    ? conversationId
    : people.length > 0 || agents.some(({ id, ofCompany }) => ofCompany && own.includes(id))
      ? groupOf(services, own, people)
      : ensureCallsChat(services, lead);
  const members = agents.filter(({ id }) => chats.isMember(place, id));
  const roles = Object.fromEntries([
    ...members.map(({ id }) => [id, 'out'] as const),
    ...own.map((id) => [id, 'in'] as const),
  ]);
  return { conversationId: place, scope: 'pick', lead, roles, people };
}

/** The colleague whose chat with the person it is. A group is a room, which anybody walks into. */
function partnerIn(services: Services, chatId: string): string[] {
  const isRoom = services.chats.get(chatId)?.settings.room || services.tasks.repo.get(chatId) !== undefined;
  const partner = isRoom ? undefined : onlyPartner(services, chatId, services.pcs.person());
  return partner === undefined ? [] : [partner];
}

/**
 * Colleagues read in the call's chat, and so does the company that an agent on a member's PC works for. The one for calls with
 * the whole team is the person's alone.
 */
function groupOf(services: Services, agentIds: readonly string[], people: readonly string[]): string {
  const { chats, tasks } = services;
  const [agentId = ''] = agentIds;
  if (agentIds.length === 1 && people.length === 0) return openDirectChat(services, services.pcs.person(), agentId);
  const wanted = [services.pcs.person(), ...agentIds, ...people].sort().join();
  const isSame = (id: string) => {
    const now = chats.members(id).filter(({ leftAt }) => leftAt === undefined);
    return (
      now
        .map(({ memberId }) => memberId)
        .sort()
        .join() === wanted
    );
  };
  const isGroup = ({ id, archivedAt, settings: { room, calls, direct, hiddenFromList } }: Conversation) =>
    archivedAt === undefined && !(room || calls || direct || hiddenFromList) && !tasks.get(id);
  const known = chats.conversationStore.list().find((chat) => isGroup(chat) && isSame(chat.id));
  return known?.id ?? chats.create({ agentIds, people, createdBy: services.pcs.person() }).id;
}

function companyLead(agents: readonly Agent[]): string | undefined {
  const top = agents.filter(({ managerId }) => !managerId);
  return (top.find(({ template }) => template === 'manager') ?? top[0] ?? agents[0])?.id;
}
