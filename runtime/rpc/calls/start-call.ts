import { callKey } from '../../../common/calls/call-ids.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import type { CallInvited, CallScope, StartedCall } from '../../../common/methods/calls.ts';
import type { Agent } from '../../../common/records/agent.ts';
import type { CallParticipant, CallRecord, CallRole, LiveCallState } from '../../../common/records/call.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { VoiceEngineId } from '../../../common/records/voice-offer.ts';
import { guarded, guardedAsync } from '../../../machine/log/log.ts';
import type { CallSeat } from '../../calls/call-seat.ts';
import { ensureCallsChat } from '../../calls/log/call-chat.ts';
import { callAtCompany } from '../../calls/ring/call-at-company.ts';
import { requireRingable, ringIntoCall } from '../../calls/ring/ring-into-call.ts';
import { ownAgents } from '../../org/agents/own-agents.ts';
import { onlyPartner } from '../../org/chats/direct/only-partner.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import type { Services } from '../../services.ts';
import { callSeatOf } from '../callers/caller-seat.ts';
import type { Handler } from '../registrar.ts';

type Refused = CallInvited['refused'][number];

/** Opens, answers, moves or joins a call. */
export const startCall: Handler<'calls.start'> = async (params, context) => {
  const { services, signal } = context;
  const { conversationId, join = false, takeover = false, scope, engine } = params;
  if (join && takeover) rejectParam('takeover', 'takeover cannot be combined with join');
  const seat = callSeatOf(context);
  const { log, rings } = services.calls;
  const move = takeover && !join;
  const begun = scope || params.callId ? undefined : await callAtCompany(services, conversationId);
  const callId = params.callId ?? begun;
  const known = scope ? callId : knownCall(services, conversationId, callId);
  if (known !== undefined) {
    if (join || takeover) silenceOtherWindow(services, known, seat);
    const { taken } = log.attach(conversationId, known, seat, { move, signal });
    const say = taken?.answered ? answer(services, conversationId, taken.record) : undefined;
    return started(services, known, seat, { ...(say && { say }), engine });
  }
  const plan = callPlan(services, conversationId, scope);
  await requireSomebody(services, plan);
  let isNew = false;
  const options = { move, opened: () => (isNew = true) };
  const id = log.start(plan.conversationId, seat, signal, undefined, options);
  const refused = isNew ? await begin(services, id, plan) : [];
  rings.emit();
  return { ...started(services, id, seat, { engine }), ...(refused.length > 0 && { refused }) };
};

/** In a call for people alone, the caller would wait for nobody. */
async function requireSomebody(services: Services, { conversationId, lead, people }: CallPlan): Promise<void> {
  if (lead || people.length === 0 || services.calls.rings.current(conversationId)) return;
  await requireRingable(services, people);
}

/** The windows of a device share its seat, and one of them speaks. */
function silenceOtherWindow({ calls, bus }: Services, callId: string, { key }: CallSeat): void {
  if (!calls.log.isIn(callId, key) || !calls.voices.usesTalker(callId)) return;
  const holder = calls.log.who(key);
  bus.emit('calls.voiceControl', { callId, event: { type: 'tamsel.voice_taken', holder } });
}

/** Whoever calls a chat where an agent rings answers it, and whoever is rung into its running call joins that one. */
function knownCall({ calls }: Services, chatId: string, callId: string | undefined): string | undefined {
  const current = calls.rings.current(chatId);
  if (callId === undefined) return current?.state === 'ringing' ? current.callId : undefined;
  const isInto = current?.state === 'running' && calls.log.rows.find(chatId, callId)?.state === 'ringing';
  return isInto ? current.callId : callId;
}

/** Gives the colleagues who cannot be called, and why. */
async function begin(services: Services, callId: string, { scope, lead, roles, people }: CallPlan): Promise<Refused[]> {
  const { hub } = services.calls.live;
  const call = hub.get(callId);
  if (!call) return [];
  const { log } = services;
  if (scope !== 'chat')
    guarded(log, 'call roles not set', () => hub.configure(call, { scope, lead, roles }), { callId });
  const refused: Refused[] = [];
  for (const personId of people) {
    if (!hub.has(call)) break;
    const ring = () => ringIntoCall(services, call, { personId });
    const rung = (await guardedAsync(log, 'colleague not rung', ring, { callId })) ?? { why: 'it did not work' };
    if ('why' in rung) refused.push({ name: services.people.nameOf(personId) ?? personId, why: rung.why });
  }
  return refused;
}

/** Who rang first leads the call. Gives its first sentence. */
function answer(services: Services, chatId: string, { id, ring, agents = [] }: CallRecord): string | undefined {
  const { hub } = services.calls.live;
  const said = services.calls.rings.answered(chatId, id);
  const call = hub.get(id);
  if (call && ring) {
    const present = [ring.by, ...(ring.also ?? []), ...agents];
    const roles = Object.fromEntries(present.map((agentId) => [agentId, 'in'] as const));
    hub.configure(call, { scope: 'chat', lead: ring.by, roles });
    call.openings = said;
  }
  return said[0]?.say;
}

function started(
  { calls }: Services,
  callId: string,
  { key, personId }: CallSeat,
  { say, engine }: { say?: string; engine?: VoiceEngineId },
): StartedCall {
  const holder = calls.log.who(key);
  const isOther = (device: CallParticipant) => device.personId !== personId || callKey(device) === holder;
  const live = calls.live.hub.get(callId)?.state;
  const isJoined = calls.log.holder(callId) !== holder;
  const voice = calls.voices.choice(callId, engine);
  if (!isJoined && engine === 'talker') calls.voices.useTalker(callId);
  return {
    callId,
    holder,
    ...(say && { say }),
    ...(isJoined && { joined: true }),
    ...(isJoined && calls.log.participants(callId).every(isOther) && { apart: true }),
    ...(live && { live }),
    ...(voice && { voice }),
  };
}

/** Who a call is for, and in which chat it runs. */
interface CallPlan {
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
