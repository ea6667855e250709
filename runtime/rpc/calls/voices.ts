import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { StatusLine } from '../../../common/records/message.ts';
import { pageLeg } from '../../calls/voices/page-leg.ts';
import { lastVoiceFailure, noteVoiceFailure, otherVoiceNote } from '../../calls/voices/voice-failures.ts';
import { hasOldKey } from '../../security/start-address.ts';
import { callSeatOf } from '../callers/caller-seat.ts';
import type { Handler } from '../registrar.ts';

const whyDeaf = {
  ready: undefined,
  missing:
    'Nothing here turns speech into text yet, so no agent could hear you. Download a speech model in Settings › Models.',
  off: 'Speech to text is off, so no agent could hear you. Switch it on in Settings › Models.',
};

export const listCallVoices: Handler<'calls.engines'> = ({ conversationId }, context) => {
  callSeatOf(context);
  const { calls, stt } = context.services;
  return dropUndefined({ ...calls.voices.engines(conversationId), deaf: whyDeaf[stt.state()] });
};

export const offerVoiceLine: Handler<'calls.voiceOffer'> = async ({ callId, sdp, renew, agentId }, context) => {
  const { voices } = context.services.calls;
  const leg = pageLeg(context.services, callId, callSeatOf(context));
  const answer = renew ? await voices.renew(callId, leg, sdp) : await voices.connect(callId, leg, sdp, agentId);
  return { sdp: answer.sdp };
};

export const relayVoiceEvents: Handler<'calls.voiceEvents'> = ({ callId, events = [], agentId }, context) => {
  context.services.calls.voices.relayed(callId, callSeatOf(context).key, events, agentId);
  return { ok: true };
};

export const noteMissedVoice: Handler<'calls.voiceMiss'> = ({ conversationId, callId = '', engine, why }, context) => {
  const { services } = context;
  const { voices, log } = services.calls;
  const { key, name } = callSeatOf(context);
  const isHeldHere = log.holder(callId) === log.who(key);
  // Beside the device that has the call's voice, none is missed.
  if (callId && !isHeldHere) return { line: '' };
  const failed = { chatId: services.chats.require(conversationId).id, callId, engine };
  const known = lastVoiceFailure(services, failed);
  const offer = voices.candidates().find((one) => one.offer.id === engine)?.offer;
  const reason = known?.act ? known.why : offer?.available === false ? offer.why : undefined;
  const line = otherVoiceNote(engine, reason, 'talker');
  noteVoiceFailure(services, 'call live voice missed', failed, new OstrelError('unavailable', why), { device: name });
  const isSaid = log.record(conversationId, callId)?.lines.some(({ text }) => text === line) === true;
  const note: StatusLine = { type: 'note', text: line, ...(callId && { details: { callId } }) };
  if (!isSaid) services.chats.status(conversationId, note);
  // The free voice speaks now.
  if (isHeldHere && !voices.main(callId)) voices.useTalker(callId);
  return { line };
};

export const audioPortInfo: Handler<'calls.audioPort'> = ({ rotate = false }, { services, scope }) => {
  const isHere = scope.kind === 'owner';
  if (rotate && !isHere) throw new OstrelError('forbidden', 'Only this PC can make a new Audio Port token.');
  return services.calls.audioPort.info({ rotate, withToken: isHere && !hasOldKey(scope) });
};

export const openRealtimeVoice: Handler<'calls.realtimeOpen'> = ({ conversationId, callId, takeover }, context) => {
  const { services, signal } = context;
  const options = { ...(callId && { callId }), move: takeover === true };
  return services.calls.sessions.open(conversationId, callSeatOf(context), signal, options);
};

export const sendRealtimeSound: Handler<'calls.realtimeSend'> = ({ sessionId, audio }, context) => {
  context.services.calls.sessions.send(sessionId, callSeatOf(context).key, audio);
  return { ok: true };
};

export const pullRealtimeVoice: Handler<'calls.realtimePull'> = ({ sessionId, after = 0 }, context) =>
  context.services.calls.sessions.pull(sessionId, callSeatOf(context).key, after, context.signal);

export const interruptRealtimeVoice: Handler<'calls.realtimeInterrupt'> = ({ sessionId, playedMs }, context) => {
  context.services.calls.sessions.interrupt(sessionId, callSeatOf(context).key, playedMs);
  return { ok: true };
};

export const closeRealtimeVoice: Handler<'calls.realtimeClose'> = ({ sessionId }, context) => {
  context.services.calls.sessions.close(sessionId, callSeatOf(context).key);
  return { ok: true };
};
