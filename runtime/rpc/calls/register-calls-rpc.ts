import { callNames } from '../../../common/calls/call-participants.ts';
import { callStateAt } from '../../../common/calls/call-state.ts';
import { callsFor } from '../../../common/calls/calls-for.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asText } from '../../../common/json.ts';
import type { Part } from '../../../common/list-part.ts';
import { type CallInvited, callMethods, type LookFrame, type RecentCall } from '../../../common/methods/calls.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { cutText, firstChars } from '../../../common/text/cut-text.ts';
import type { LiveCall } from '../../calls/hub/live-call.ts';
import { isOthersChat, whyNotInCall } from '../../calls/log/call-chat.ts';
import { callPersonHere } from '../../calls/log/call-person.ts';
import { ringIntoCall } from '../../calls/ring/ring-into-call.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import type { ChatAccess } from '../../visibility/chat-access.ts';
import { seenPart } from '../../visibility/seen-part.ts';
import { ownersWords, type WhoseWords, wordsFor } from '../../visibility/whose-words.ts';
import { callSeatOf } from '../callers/caller-seat.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import { type Handler, registrar } from '../registrar.ts';
import { callForColleague, callsForColleague } from './call-for-colleague.ts';
import { startCall } from './start-call.ts';
import * as voices from './voices.ts';

const endCall: Handler<'calls.end'> = ({ callId }, context) => {
  context.services.calls.log.end(callId, callSeatOf(context).key);
  return { ok: true };
};

const declineCall: Handler<'calls.decline'> = ({ callId }, context) => {
  context.services.calls.rings.decline(callId, callSeatOf(context));
  return { ok: true };
};

const listLiveCalls: Handler<'calls.live'> = (_, context) => {
  const { personId } = callSeatOf(context);
  const { scope, services } = context;
  return { calls: callsFor(scope, services.calls.rings.live(personId)) };
};

const listColleagueCalls: Handler<'calls.live'> = (_, context) => {
  const { access } = chatCallerOf(context);
  const calls = context.services.calls.rings.live();
  return { calls: callsForColleague(calls, (chatId) => access(chatId) !== undefined) };
};

const noteTurn: Handler<'calls.turn'> = (turn, context) => {
  context.services.log.info('call turn', { ...turn, device: callSeatOf(context).key });
  return { ok: true };
};

const noteReading: Handler<'calls.reading'> = ({ callId, messageId, on, heardChars }, context) => {
  const { key } = callSeatOf(context);
  const { log, peers } = context.services.calls;
  // Of the person's devices, the one that they speak to reads aloud, whichever holds the call.
  if (log.isIn(callId, key)) void peers.reads(callId, { messageId, on, heardChars });
  return { ok: true };
};

const callState: Handler<'calls.state'> = ({ callId }, context) => {
  const { call, caller, access } = readableCall(context, callId);
  return caller.colleague ? callForColleague(call.state, access, caller.view) : call.state;
};

const stopCallWork: Handler<'calls.stop'> = async ({ callId }, context) => {
  const { call, caller } = readableCall(context, callId);
  const { stopped, ended } = context.services.calls.live.stops.stop(call, 'button', wordsOfCaller(caller));
  await ended;
  return { stopped };
};

const notTheirs = 'Work in chats that you are not in was stopped too, so only the owner can continue it.';

const resumeCallWork: Handler<'calls.resume'> = ({ callId, note = '' }, context) => {
  const { call, caller } = readableCall(context, callId);
  const text = note.trim();
  const how = text ? 'typed' : 'button';
  const by = { whose: wordsOfCaller(caller), name: caller.colleague?.name };
  const resumed = context.services.calls.live.stops.resume(call, how, text, by);
  if (resumed.length === 0 && call.state.stop) throw new OstrelError('forbidden', notTheirs);
  return { resumed };
};

const shareInCall: Handler<'calls.share'> = ({ callId, kind }, context) => {
  const { key } = callSeatOf(context);
  const { log, live } = context.services.calls;
  log.share(callId, key, kind);
  live.showShares(callId);
  return { device: key };
};

const takeLookFrames: Handler<'calls.lookFrame'> = ({ requestId, frames }, context) => {
  const { key } = callSeatOf(context);
  return { taken: context.services.calls.looks.answered(requestId, key, frames.map(readFrame)) };
};

const mostFrameChars = 1_200_000;
const mostPrograms = 30;

const listRecentCalls: Handler<'calls.recent'> = ({ limit = 30, skip }, context) => {
  callSeatOf(context);
  const { services } = context;
  const { messageStore } = services.chats;
  const rowsOf = (part: Required<Part>) => messageStore.recentCallRows(part.limit, part.skip);
  return { calls: seenPart(rowsOf, (row) => recentCall(services, row), { skip, limit }) };
};

const setCallRole: Handler<'calls.role'> = ({ callId, agentId, role }, context) => {
  const { services } = context;
  const call = runningCall(context, callId);
  const agent = services.agents.get(agentId);
  const isKnown = call.agent(agentId) !== undefined || (agent !== undefined && agent.archivedAt === undefined);
  if (!isKnown) throw new OstrelError('not_found', 'No such agent.', { details: { agentId } });
  if (role !== 'out') requireMayJoin(services, call, agentId, role);
  services.calls.live.hub.setRole(call, { agentId, role, by: 'person' });
  return call.state;
};

const tapOnFloor: Handler<'calls.floorTap'> = ({ callId, agentId, op }, context) => {
  const { services } = context;
  const { hub } = services.calls.live;
  const call = runningCall(context, callId);
  const { floor } = call.state;
  if (!floor)
    throw new OstrelError('conflict', 'This call has no turn-taking (call floor) now.', { details: { callId } });
  const agent = call.agent(agentId);
  if (!agent) throw new OstrelError('not_found', 'No such agent in this call.', { details: { agentId } });
  if (op === 'grant') requireMayJoin(services, call, agentId, 'in');
  const wasPicked = floor.next?.agentId === agentId && agent.role === 'in' && agent.by === 'gate';
  hub.floor.step(call, op === 'grant' ? { type: 'tap', agentId } : { type: 'dismiss', agentId });
  if (op === 'dismiss' && wasPicked) hub.setRole(call, { agentId, role: 'listening', by: 'person', why: 'not now' });
  return call.state;
};

const inviteIntoCall: Handler<'calls.invite'> = async ({ callId, agents = [], people = [], alert }, context) => {
  const { services } = context;
  const call = runningCall(context, callId);
  const result: CallInvited = { added: [], knocked: [], ringing: [], refused: [] };
  for (const agentId of agents) {
    const agent = services.agents.get(agentId);
    const isActive = agent !== undefined && agent.archivedAt === undefined;
    const isIn = call.agent(agentId)?.role === 'in';
    const why = !isActive ? 'no active agent' : isIn ? 'already in the call' : whyNot(services, call, agentId, 'in');
    if (why) result.refused.push({ name: agent?.name ?? agentId, why });
    else {
      services.calls.live.hub.setRole(call, { agentId, role: 'in', by: 'person' });
      result.added.push(agent?.name ?? agentId);
    }
  }
  for (const personId of people) {
    const rung = await ringIntoCall(services, call, { personId, alert });
    if ('why' in rung) result.refused.push({ name: services.people.nameOf(personId) ?? personId, why: rung.why });
    else result.ringing.push(rung);
  }
  return result;
};

/** Most of them refuse whoever has no seat in calls: agents join calls with their tools. */
export const registerCallsRpc = registrar(callMethods, {
  'calls.start': { agent: 'open', run: startCall },
  'calls.end': { agent: 'open', run: endCall },
  'calls.decline': { agent: 'open', run: declineCall },
  'calls.live': { agent: 'open', run: listLiveCalls, forColleague: listColleagueCalls },
  'calls.reading': { agent: 'open', run: noteReading },
  'calls.turn': { agent: 'open', run: noteTurn },
  'calls.realtimeOpen': { agent: 'open', run: voices.openRealtimeVoice },
  'calls.realtimeSend': { agent: 'open', run: voices.sendRealtimeSound },
  'calls.realtimePull': { agent: 'open', run: voices.pullRealtimeVoice },
  'calls.realtimeInterrupt': { agent: 'open', run: voices.interruptRealtimeVoice },
  'calls.realtimeClose': { agent: 'open', run: voices.closeRealtimeVoice },
  'calls.peers': {
    agent: 'open',
    run: ({ conversationId, callId }, context) =>
      context.services.calls.peers.of(conversationId, callId, callSeatOf(context).key),
  },
  'calls.signal': {
    agent: 'open',
    async run({ conversationId, callId, to, data }, context) {
      const { key } = callSeatOf(context);
      return { sent: await context.services.calls.peers.send(conversationId, callId, key, to, data) };
    },
  },

  'calls.state': { agent: 'open', colleague: 'member', run: callState },
  'calls.stop': { agent: 'open', colleague: 'member', run: stopCallWork },
  'calls.resume': { agent: 'open', colleague: 'member', run: resumeCallWork },
  'calls.share': { agent: 'open', run: shareInCall },
  'calls.lookFrame': { agent: 'open', run: takeLookFrames },
  'calls.role': { agent: 'open', run: setCallRole },
  'calls.floorTap': { agent: 'open', run: tapOnFloor },
  'calls.invite': { agent: 'open', run: inviteIntoCall },
  'calls.recent': { agent: 'open', run: listRecentCalls },
  'calls.engines': { agent: 'open', run: voices.listCallVoices },
  'calls.voiceOffer': { agent: 'person', lasts: false, run: voices.offerVoiceLine },
  'calls.voiceEvents': { agent: 'person', lasts: false, run: voices.relayVoiceEvents },
  'calls.voiceMiss': { agent: 'person', lasts: false, run: voices.noteMissedVoice },
  'calls.audioPort': {
    agent: 'person',
    lasts: ({ rotate, token }) => Boolean(rotate || token),
    run: voices.audioPortInfo,
  },
});

function runningCall(context: RpcContext, callId: string): LiveCall {
  callSeatOf(context);
  const call = context.services.calls.live.hub.get(callId);
  if (!call) throw new OstrelError('not_found', 'This call is not running.', { details: { callId } });
  return call;
}

function requireMayJoin(services: Services, call: LiveCall, agentId: string, purpose: 'in' | 'listening'): void {
  const why = whyNot(services, call, agentId, purpose);
  if (why) throw new OstrelError('conflict', `This agent cannot come in: ${why}.`, { details: { agentId } });
}

function whyNot(services: Services, { state }: LiveCall, agentId: string, purpose: 'in' | 'listening') {
  return whyNotInCall(services, state.conversationId, agentId, { by: 'person', purpose });
}

function recentCall(services: Services, row: Message): RecentCall | undefined {
  const record = callRecordOf(row);
  const chat = services.chats.get(row.conversationId);
  if (!record || !chat || isOthersChat(services, chat.id) || isOthersRing(services, record)) return undefined;
  const { id: callId, startedAt, endedAt, summary, agents = [], present = [] } = record;
  const nameOf = (id: string) => services.agents.get(id)?.name ?? id;
  const ring = record.ring ?? ringInVain(services, record);
  const state = callStateAt({ ring, endedAt }, services.clock.now());
  const verdicts = Object.entries(summary?.verdicts ?? {}).map(([name, verdict]) => `${name}: ${verdict}`);
  const shown: RecentCall['ring'] =
    ring && dropUndefined({ why: ring.why, until: ring.until, answeredAt: ring.answeredAt, declined: ring.declined });
  return dropUndefined({
    callId,
    conversationId: chat.id,
    title: chat.title,
    startedAt,
    endedAt,
    state,
    itemId: row.id,
    agents: summary?.in.length ? summary.in : [...new Set([...agents, ...present])].map(nameOf),
    outcome: verdicts.length > 0 ? cutText(verdicts.join(' · '), 200) : undefined,
    ring: shown,
    devices: state === 'running' ? [callNames(record)] : undefined,
    lost: (state === 'running' && !services.calls.rings.runs(callId)) || undefined,
  });
}

/** A colleague called this PC's person, who did not come. */
function ringInVain(services: Services, { called, endedAt }: CallRecord): RecentCall['ring'] {
  const own = callPersonHere(services);
  const call = endedAt === undefined ? undefined : called?.find(({ personId }) => personId === own);
  if (!call) return undefined;
  const { why, until, end, name } = call;
  return end === 'declined' ? { why, until, declined: { at: until, name } } : { why, until };
}

/** It rang for somebody else, at the PC where the agent works, and is no missed call of this PC's person. */
function isOthersRing({ pcs, calls }: Services, record: CallRecord): boolean {
  if (!record.ring || record.ring.answeredAt || calls.log.isOwnRing(record)) return false;
  // One of the person's own that is gone by now has rung for them all the same.
  const pc = pcs.store.get(record.pc ?? '');
  return pcs.hasEmployer() || (pc !== undefined && pcs.memberAt(pc) !== undefined);
}

function wordsOfCaller({ colleague }: ChatCallerView): WhoseWords {
  return colleague ? wordsFor([colleague.id]) : ownersWords;
}

/** People who read the call's chat see the call. Agents have their tools. */
function readableCall(
  context: RpcContext,
  callId: string,
): { call: LiveCall; caller: ChatCallerView; access: ChatAccess } {
  const caller = chatCallerOf(context);
  if (!caller.colleague) callSeatOf(context);
  const call = context.services.calls.live.hub.need(callId);
  return { call, caller, access: caller.reads(call.state.conversationId) };
}

function readFrame(frame: Record<string, unknown>): LookFrame {
  const { mime, dataBase64, width, height, at, cut, closed } = frame;
  const isPicture = mime === 'image/jpeg' || mime === 'image/png';
  const hasData = typeof dataBase64 === 'string' && dataBase64.length <= mostFrameChars;
  if (!isPicture || !hasData || ![width, height, at].every(Number.isFinite))
    throw new OstrelError('bad_request', 'Invalid parameter frames: expected JPEG or PNG pictures.', {
      details: { param: 'frames' },
    });
  return {
    mime,
    dataBase64,
    width: Number(width),
    height: Number(height),
    at: Number(at),
    ...(cut === true && { cut }),
    ...(Array.isArray(closed) && { closed: closed.slice(0, mostPrograms).map((name) => firstChars(asText(name), 60)) }),
  };
}
