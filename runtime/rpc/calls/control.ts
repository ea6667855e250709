import { callsFor } from '../../../common/calls/calls-for.ts';
import { OstrelError } from '../../../common/errors.ts';
import { asText } from '../../../common/json.ts';
import type { LookFrame } from '../../../common/methods/calls.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { LiveCall } from '../../calls/hub/live-call.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { ownersWords, type WhoseWords, wordsFor } from '../../visibility/whose-words.ts';
import { callSeatOf } from '../callers/call-seat.ts';
import { type ChatCallerView, chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { callForColleague, callsForColleague } from './call-for-colleague.ts';

export const endCall: Handler<'calls.end'> = ({ callId }, context) => {
  context.services.calls.log.end(callId, callSeatOf(context).key);
  return { ok: true };
};

export const declineCall: Handler<'calls.decline'> = ({ callId }, context) => {
  context.services.calls.rings.decline(callId, callSeatOf(context));
  return { ok: true };
};

export const listLiveCalls: Handler<'calls.live'> = (_, context) => {
  const { personId } = callSeatOf(context);
  const { scope, services } = context;
  return { calls: callsFor(scope, services.calls.rings.live(personId)) };
};

export const listColleagueCalls: Handler<'calls.live'> = (_, context) => {
  const { access } = chatCallerOf(context);
  const calls = context.services.calls.rings.live();
  return { calls: callsForColleague(calls, (chatId) => access(chatId) !== undefined) };
};

export const noteTurn: Handler<'calls.turn'> = (turn, context) => {
  context.services.log.info('call turn', { ...turn, device: callSeatOf(context).key });
  return { ok: true };
};

export const noteReading: Handler<'calls.reading'> = ({ callId, messageId, on, heardChars }, context) => {
  const { key } = callSeatOf(context);
  const { log, peers } = context.services.calls;
  // Of the person's devices, the one that they speak to reads aloud, whichever holds the call.
  if (log.isIn(callId, key)) void peers.reads(callId, { messageId, on, heardChars });
  return { ok: true };
};

export const callState: Handler<'calls.state'> = ({ callId }, context) => {
  const { call, caller, from } = readableCall(context, callId);
  return caller.colleague ? callForColleague(call.state, from, caller.view) : call.state;
};

export const stopCallWork: Handler<'calls.stop'> = async ({ callId }, context) => {
  const { call, caller } = readableCall(context, callId);
  const { stopped, ended } = context.services.calls.live.stops.stop(call, 'button', wordsOfCaller(caller));
  await ended;
  return { stopped };
};

const notTheirs = 'Work in chats that you are not in was stopped too, so only the owner can continue it.';

export const resumeCallWork: Handler<'calls.resume'> = ({ callId, note = '' }, context) => {
  const { call, caller } = readableCall(context, callId);
  const text = note.trim();
  const how = text ? 'typed' : 'button';
  const by = { whose: wordsOfCaller(caller), name: caller.colleague?.name };
  const resumed = context.services.calls.live.stops.resume(call, how, text, by);
  if (resumed.length === 0 && call.state.stop) throw new OstrelError('forbidden', notTheirs);
  return { resumed };
};

function wordsOfCaller({ colleague }: ChatCallerView): WhoseWords {
  return colleague ? wordsFor([colleague.id]) : ownersWords;
}

export const shareInCall: Handler<'calls.share'> = ({ callId, kind }, context) => {
  const { key } = callSeatOf(context);
  const { log, live } = context.services.calls;
  log.share(callId, key, kind);
  live.showShares(callId);
  return { device: key };
};

export const takeLookFrames: Handler<'calls.lookFrame'> = ({ requestId, frames }, context) => {
  const { key } = callSeatOf(context);
  return { taken: context.services.calls.looks.answered(requestId, key, frames.map(readFrame)) };
};

/** People who read the call's chat see the call. Agents have their tools. */
function readableCall(context: RpcContext, callId: string): { call: LiveCall; caller: ChatCallerView; from: number } {
  const caller = chatCallerOf(context);
  if (!caller.colleague) callSeatOf(context);
  const call = context.services.calls.live.hub.need(callId);
  return { call, caller, from: caller.reads(call.state.conversationId).from };
}

const mostFrameChars = 1_200_000;
const mostPrograms = 30;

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
