import type { VoiceEngineId } from '../../../../../common/records/voice-offer.ts';
import { liveVoiceLine } from '../../../calls/labels/engine-names.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { voiceMissLine } from '../talk-state.ts';

/** Why a live voice does not speak here, though it should. */
export interface VoiceMiss {
  engine: VoiceEngineId;
  why: string;
}

interface VoicePick {
  /** "live" speaks straight with this window, "relayed" through the runtime. */
  kind: 'live' | 'relayed' | 'free';
  /** What the runtime takes when nobody says otherwise. */
  engine: VoiceEngineId;
  miss?: VoiceMiss;
}

const relayed: readonly VoiceEngineId[] = ['gpt-realtime', 'gemini-live'];

/** The voice that a call in this chat gets on this window. */
export async function pickVoice(conversationId: string): Promise<VoicePick> {
  const { engines, auto, expected } = await rpc.call('calls.engines', { conversationId });
  const offer = engines.find(({ id }) => id === expected);
  const canCarry = 'RTCPeerConnection' in globalThis;
  if (offer?.available && canCarry) return { kind: 'live', engine: offer.id };
  const why = offer?.available ? 'this app has no WebRTC' : (offer?.why ?? 'not available now');
  const miss = offer && { engine: offer.id, why };
  return { kind: relayed.includes(auto) ? 'relayed' : 'free', engine: auto, ...(miss && { miss }) };
}

/** The runtime says so in the chat and lets the free voice speak; this window says so on the call. */
export async function reportVoiceMiss(conversationId: string, missed: VoiceMiss, callId?: string): Promise<void> {
  const { engine } = missed;
  const why = missed.why.replace(/\s+/g, ' ').slice(0, 300);
  const told = rpc.call('calls.voiceMiss', { conversationId, engine, why, ...(callId && { callId }) });
  const { line } = await told.catch(() => ({ line: liveVoiceLine(engine, 'talker') }));
  voiceMissLine.value = { conversationId, line };
}
