import type { CallDevice } from '../calls/call-ids.ts';
import { type CallSignal, readCallSignal } from '../calls/call-signal.ts';
import type { CallState } from '../calls/call-state.ts';
import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import { isPlainObject } from '../json.ts';
import type { CallRole, ListedCall, LiveCallState, RingAlert, VoiceTransport } from '../records/call.ts';
import { type VoiceEngineId, type VoiceOffer, voiceEngineIds } from '../records/voice-offer.ts';
import { method, type Ok, reading, repeatable, skip } from './method.ts';

/** Who is called: the chat's agents, chosen members, or the whole company. */
export type CallScope = { kind: 'chat' | 'system' } | { kind: 'pick'; members: string[] };

export interface StartedCall {
  callId: string;
  /** The caller's key in the call. */
  holder: CallDevice;
  /** Another device holds the call. */
  joined?: true;
  /** And that or any other in the call is not the person's: here they hear the agents, and nowhere else. */
  apart?: true;
  live?: LiveCallState;
  /** The voice that the device is to bring up. */
  voice?: { engine: VoiceEngineId; transport: VoiceTransport; offer: VoiceOffer };
  /** What the agent that rang says first. */
  say?: string;
  /** Colleagues that do not ring, though the call is for them too. */
  refused?: { name: string; why: string }[];
}

/**
 * What a device hears of a voice that speaks over this runtime. After "interrupted" it plays nothing more that came before.
 * When it hears the person speak over an answer itself, it tells with `calls.realtimeInterrupt` how much was played.
 */
export type RealtimeEvent = { seq: number } & (
  | { type: 'audio'; data: string }
  | { type: 'speaking' | 'done' | 'interrupted' }
  | { type: 'error'; message: string }
);

export interface PulledVoice {
  events: RealtimeEvent[];
  next: number;
  closed?: string;
}

export interface RecentCall {
  callId: string;
  conversationId: string;
  title: string;
  startedAt: number;
  endedAt?: number;
  state: CallState;
  agents: string[];
  /** What came out, by agent. */
  outcome?: string;
  /** The call's line in the chat. */
  itemId: string;
  ring?: { why?: string; until: number; answeredAt?: number; declined?: { at: number; name: string } };
  /** While it runs. */
  devices?: string[];
  /** It ran when the PC that holds it was last in reach. */
  lost?: true;
}

export interface CallInvited {
  /** The names of the agents that are in now. */
  added: string[];
  knocked: string[];
  ringing: { person: string; devices: string[] }[];
  refused: { name: string; why: string }[];
}

/** A picture of what a device shares. */
export interface LookFrame {
  mime: 'image/jpeg' | 'image/png';
  dataBase64: string;
  width: number;
  height: number;
  at: number;
  /** The person marked this part. */
  cut?: true;
  /** The programs whose windows are black in it. */
  closed?: string[];
}

const callId = is.text(64);
const agentId = is.text(128);
const sessionId = is.text(64);
const engine = is.oneOf(voiceEngineIds);
const hourMs = 3_600_000;
/** Picked members may share no chat yet, and the whole company has one of its own. */
const anyChat = is.text(128, { allowEmpty: true });

const scope = is.anything<CallScope>().map((value, key): CallScope | undefined => {
  if (value === undefined || value === null) return undefined;
  const { kind, members } = isPlainObject(value) ? value : {};
  if (kind === 'chat' || kind === 'system') return { kind };
  const isMember = (id: unknown) => typeof id === 'string' && id.length > 0 && id.length <= 128;
  if (kind !== 'pick') rejectParam(key, 'chat, pick or system');
  if (!Array.isArray(members) || members.length === 0 || members.length > 40 || !members.every(isMember))
    rejectParam(key, 'pick: members, 1–40 ids');
  return { kind: 'pick', members };
});

const signal = is
  .anything<CallSignal>()
  .map(
    (value, key) =>
      readCallSignal(value) ?? rejectParam(key, 'a call signal (hello, bye, or an offer/answer with its SDP)'),
  );

const spoken = is.integer(0, hourMs);

interface CallVoices {
  engines: VoiceOffer[];
  auto: VoiceEngineId;
  expected?: VoiceEngineId;
  /** Why the free voice could not hear anybody, and what to do about it. */
  deaf?: string;
}

export const callMethods = {
  'calls.start': repeatable<StartedCall>().takesOnly('Opens a call in a chat, answers one that rings, or joins one.', {
    conversationId: anyChat,
    callId: callId.maybe(),
    join: is.boolean.maybe().about('Beside the device that holds the call.'),
    takeover: is.boolean.maybe().about('Takes the call over from another device of the person.'),
    scope: scope.maybe(),
    engine: engine.maybe(),
  }),
  'calls.end': repeatable<Ok>().takesOnly('The device leaves the call, which ends with its last one.', { callId }),
  'calls.decline': repeatable<Ok>().takesOnly('Declines a call that rings, on all devices.', { callId }),
  'calls.live': reading<{ calls: ListedCall[] }>().takesOnly('The calls that ring or run now.'),
  'calls.reading': repeatable().takesOnly('The device begins to read an answer aloud, or ends.', {
    callId,
    messageId: is.id,
    on: is.boolean,
    heardChars: is.integer(0).maybe().about('Of its text, when the person spoke over it.'),
  }),
  'calls.turn': repeatable<Ok>().takesOnly('How long an answer took, for the log.', {
    callId,
    heardMs: spoken,
    answerMs: spoken,
    speakMs: spoken,
    heardBy: is.oneOf(['plan', 'local', 'service', 'listener', 'unknown']),
    answeredBy: is.oneOf(['talker', 'turn', 'program']),
    model: is
      .text(80)
      .map((value, key) => (/^[\w.:/-]+$/.test(value) ? value : rejectParam(key, "a model's name")))
      .maybe(),
  }),
  'calls.realtimeOpen': repeatable<{ sessionId: string; callId: string; model: string; agentId: string }>().takesOnly(
    'Brings up a live voice whose sound flows through this PC.',
    { conversationId: is.id, callId: callId.maybe(), takeover: is.boolean.maybe() },
  ),
  'calls.realtimeSend': method<Ok>().takesOnly('Microphone audio: base64 PCM16 LE mono 24 kHz.', {
    sessionId,
    audio: is.text(40_000, { allowEmpty: true }),
  }),
  'calls.realtimePull': repeatable<PulledVoice>().takesOnly(
    'What the voice has said since, waiting up to 25 s for it.',
    {
      sessionId,
      after: is.integer(0).maybe(),
    },
  ),
  'calls.realtimeInterrupt': repeatable<Ok>().takesOnly('The person spoke over the answer.', {
    sessionId,
    playedMs: is.integer(0, hourMs).maybe().about('So much of it was played.'),
  }),
  'calls.realtimeClose': repeatable<Ok>().takesOnly('The device leaves the voice and its call.', { sessionId }),
  'calls.peers': reading<{ me: string; peers: { id: string; name: string }[] }>().takesOnly(
    "The other people's windows in the call, which this one hears directly.",
    { conversationId: is.id, callId },
  ),
  'calls.signal': repeatable<{ sent: boolean }>().takesOnly(
    "Reaches another person's window, to exchange sound with it.",
    {
      conversationId: is.id,
      callId,
      to: is.text(200),
      data: signal,
    },
  ),

  'calls.state': reading<LiveCallState>().takes('A running call: who is in it, and what was said last.', {
    callId: is.id,
  }),
  'calls.stop': repeatable<{ stopped: string[] }>().takes("Stops the work of a call's agents.", { callId: is.id }),
  'calls.resume': repeatable<{ resumed: string[] }>().takes('Lets the stopped work go on.', {
    callId: is.id,
    note: is.words(2000, { allowEmpty: true }).maybe(),
  }),
  'calls.share': repeatable<{ device: string }>().takesOnly('Shares what this device shows, or stops.', {
    callId,
    kind: is.oneOf<'screen' | 'camera'>(['screen', 'camera']).maybe(),
  }),
  'calls.lookFrame': repeatable<{ taken: boolean }>().takesOnly('The pictures that an agent asked for.', {
    requestId: is.integer(1),
    frames: is.list(is.object<LookFrame>(), 5),
  }),
  'calls.role': repeatable<LiveCallState>().takesOnly(
    'Brings an agent into the call, lets it listen, or sends it out.',
    {
      callId,
      agentId,
      role: is.oneOf<Exclude<CallRole, 'knocking'>>(['in', 'listening', 'out']),
    },
  ),
  'calls.floorTap': repeatable<LiveCallState>().takesOnly('Lets an agent speak that wants to, or not now.', {
    callId,
    agentId,
    op: is.oneOf<'grant' | 'dismiss'>(['grant', 'dismiss']),
  }),
  'calls.invite': repeatable<CallInvited>().takesOnly('Brings agents into the call, and rings people into it.', {
    callId,
    agents: is.texts(20, 128).maybe(),
    people: is.texts(10, 128).maybe(),
    devices: is.anything().maybe().unread(),
    alert: is.oneOf<RingAlert>(['sound', 'display']).maybe(),
  }),
  'calls.recent': reading<{ calls: RecentCall[] }>().takesOnly('The last calls, the newest first.', {
    limit: is.integer(1, 100).maybe(),
    skip,
  }),
  'calls.engines': reading<CallVoices>().takesOnly('The voices that calls can have.', { conversationId: anyChat }),
  'calls.voiceOffer': repeatable<{ sdp: string }>().takesOnly(
    "Connects the device straight with the voice's provider.",
    {
      callId,
      sdp: is.lines(20_000).map((value, key) => (value.startsWith('v=0') ? value : rejectParam(key, 'an SDP offer'))),
      renew: is.boolean.maybe(),
      agentId: agentId.maybe().about("For this agent's own voice."),
    },
  ),
  'calls.voiceEvents': repeatable<Ok>().takesOnly('What the provider told the device.', {
    callId,
    events: is.list(is.anything(), 200).maybe(),
    agentId: agentId.maybe(),
  }),
  'calls.voiceMiss': method<{ line: string }>().takesOnly('The live voice did not come up on the device.', {
    conversationId: is.id,
    callId: callId.maybe(),
    engine,
    why: is.text(300),
  }),
  'calls.audioPort': repeatable<{ on: boolean; url?: string; token?: string }>().takesOnly(
    "Where other programs on this PC send and hear a call's sound.",
    { rotate: is.boolean.maybe(), token: is.boolean.about('Fail rather than leave out the token.').maybe() },
  ),
};
