import { clamp } from '../../../common/clamp.ts';
import type { StartedCall } from '../../../common/methods/calls.ts';
import type { VoiceTransport } from '../../../common/records/call.ts';
import type { VoiceCandidate, VoiceEngineId, VoiceOffer } from '../../../common/records/voice-offer.ts';

interface VoiceTraits {
  transport: VoiceTransport;
  /** Between which limits it heeds an agent's own speed (`AgentVoice`). */
  speeds: readonly [least: number, most: number] | 'none';
  /** Of a key's. */
  perMinuteUsd: number | 'none';
  /** How agents are told what speaks for them. */
  told: string;
}

export const voiceTraits = {
  'codex-live': {
    transport: 'webrtc',
    speeds: 'none',
    perMinuteUsd: 'none',
    told: 'ChatGPT Live on the plan, unofficial',
  },
  'gpt-live': { transport: 'webrtc', speeds: 'none', perMinuteUsd: 0.05, told: 'GPT-Live · API key' },
  'gpt-realtime': { transport: 'socket', speeds: [0.25, 1.5], perMinuteUsd: 0.1, told: 'GPT Realtime · API key' },
  'gemini-live': { transport: 'socket', speeds: 'none', perMinuteUsd: 0.02, told: 'Gemini Live · API key' },
  talker: { transport: 'device-speech', speeds: 'none', perMinuteUsd: 'none', told: 'Free voice' },
} as const satisfies Record<VoiceEngineId, VoiceTraits>;

export function speedFor(engine: VoiceEngineId, speed?: number): number | undefined {
  const limits = voiceTraits[engine].speeds;
  return limits === 'none' || speed === undefined ? undefined : clamp(speed, ...limits);
}

export function autoVoice(candidates: readonly VoiceCandidate[]): VoiceEngineId {
  return candidates.find(({ offer }) => offer.available)?.offer.id ?? 'talker';
}

export interface OfferedVoices {
  engines: VoiceOffer[];
  auto: VoiceEngineId;
  /** The live voice that should speak: the picked one, or else the first that has an account. It may not be able to now. */
  expected?: VoiceEngineId;
}

export function offeredVoices(
  candidates: readonly VoiceCandidate[],
  pick: VoiceEngineId | 'auto' = 'auto',
): OfferedVoices {
  const likely = candidates.find(({ account, offer }) => offer.available || (account && !offer.off));
  const expected = pick === 'auto' ? likely?.offer.id : pick;
  return {
    engines: candidates.map(({ offer }) => offer),
    auto: autoVoice(candidates),
    ...(expected && expected !== 'talker' && { expected }),
  };
}

export function voiceChoice(candidates: readonly VoiceCandidate[], wished?: VoiceEngineId): StartedCall['voice'] {
  const offers = candidates.flatMap(({ offer }) => (offer.available ? offer : []));
  const offer = offers.find(({ id }) => id === wished) ?? offers[0];
  return offer && { engine: offer.id, transport: voiceTraits[offer.id].transport, offer };
}
