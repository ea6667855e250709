import type { VoiceEngineId } from '../../../../../common/records/voice-offer.ts';
import { liveVoiceLine } from '../../../calls/labels/engine-names.ts';
import { nextVoice } from '../../../calls/state/call-engines.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { voiceMissLine } from '../talk-state.ts';

/** Why a live voice does not speak here, though it should. */
export interface VoiceMiss {
  engine: VoiceEngineId;
  why: string;
}

interface VoicePick {
  /** "straight" speaks with this window itself, "relayed" through the runtime. */
  kind: 'straight' | 'relayed' | 'free';
  engine: VoiceEngineId;
  miss?: VoiceMiss;
  /** Why a free voice could not hear anybody here. */
  deaf?: string;
}

const kinds: Record<VoiceEngineId, VoicePick['kind']> = {
  'codex-live': 'straight',
  'gpt-live': 'straight',
  'gpt-realtime': 'relayed',
  'gemini-live': 'relayed',
  talker: 'free',
};

/** The voice that a call in this chat gets on this window: the expected one, or else what the runtime takes by itself. */
export async function pickVoice(conversationId: string): Promise<VoicePick> {
  const voices = await rpc.call('calls.engines', { conversationId });
  const { engines, auto, expected = auto, deaf } = voices;
  const offer = engines.find(({ id }) => id === expected);
  const engine = nextVoice(voices) ?? auto;
  const kind = kinds[engine];
  if (kind === 'straight' && !('RTCPeerConnection' in globalThis))
    return { kind: 'free', engine, deaf, miss: { engine, why: 'this app has no WebRTC' } };
  if (kind !== 'free' || engine === expected) return { kind, engine, deaf };
  return { kind, engine, deaf, miss: { engine: expected, why: offer?.why ?? 'not available now' } };
}

/** The runtime says so in the chat and lets the free voice speak; this window says so on the call. */
export async function reportVoiceMiss(conversationId: string, missed: VoiceMiss, callId?: string): Promise<void> {
  const { engine } = missed;
  const why = missed.why.replace(/\s+/g, ' ').slice(0, 300);
  const told = rpc.call('calls.voiceMiss', { conversationId, engine, why, ...(callId && { callId }) });
  const { line } = await told.catch(() => ({ line: liveVoiceLine(engine, 'talker') }));
  voiceMissLine.value = line ? { conversationId, line } : undefined;
}
