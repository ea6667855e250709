import { clamp } from '../../../common/clamp.ts';
import type { StartedCall } from '../../../common/methods/calls.ts';
import type { VoiceTransport } from '../../../common/records/call.ts';
import type { VoiceCandidate, VoiceEngineId, VoiceOffer } from '../../../common/records/voice-offer.ts';

export const voiceTransports: Record<VoiceEngineId, VoiceTransport> = {
  'codex-live': 'webrtc',
  'gpt-live': 'webrtc',
  'gpt-realtime': 'socket',
  'gemini-live': 'socket',
  talker: 'device-speech',
};

/** Between which limits a voice heeds an agent's own speed (`AgentVoice`). */
export const voiceSpeeds: Record<VoiceEngineId, readonly [least: number, most: number] | 'none'> = {
  'codex-live': 'none',
  'gpt-live': 'none',
  'gpt-realtime': [0.25, 1.5],
  'gemini-live': 'none',
  talker: 'none',
};

export function speedFor(engine: VoiceEngineId, speed?: number): number | undefined {
  const limits = voiceSpeeds[engine];
  return limits === 'none' || speed === undefined ? undefined : clamp(speed, ...limits);
}

export function autoVoice(candidates: readonly VoiceCandidate[]): VoiceEngineId {
  return candidates.find(({ offer }) => offer.available)?.offer.id ?? 'talker';
}

export interface OfferedVoices {
  engines: VoiceOffer[];
  auto: VoiceEngineId;
  /** The voice for which a device can already make a line ready. */
  expected?: VoiceEngineId;
}

export function offeredVoices(
  candidates: readonly VoiceCandidate[],
  pick: VoiceEngineId | 'auto' = 'auto',
): OfferedVoices {
  const auto = autoVoice(candidates);
  const isLine = (id: VoiceEngineId) => voiceTransports[id] === 'webrtc';
  const likely = [auto, ...candidates.flatMap(({ offer }) => (offer.off ? [] : offer.id))].find(isLine);
  const expected = pick === 'auto' ? likely : isLine(pick) ? pick : undefined;
  return { engines: candidates.map(({ offer }) => offer), auto, ...(expected && { expected }) };
}

export function voiceChoice(candidates: readonly VoiceCandidate[], wished?: VoiceEngineId): StartedCall['voice'] {
  const offers = candidates.flatMap(({ offer }) => (offer.available ? offer : []));
  const offer = offers.find(({ id }) => id === wished) ?? offers[0];
  return offer && { engine: offer.id, transport: voiceTransports[offer.id], offer };
}
