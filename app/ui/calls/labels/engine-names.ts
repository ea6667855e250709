import { type VoiceEngineId, voiceEngineLabels } from '../../../../common/records/voice-offer.ts';

/** As it stands within a sentence. */
export function engineName(id: VoiceEngineId): string {
  return id === 'talker' ? 'the free voice' : voiceEngineLabels[id];
}

/** Why a live voice is not there: "ChatGPT Live didn't connect – using the free voice." */
export function liveVoiceLine(what: VoiceEngineId | 'ended', fallback?: VoiceEngineId): string {
  const start = what === 'ended' ? 'The live voice ended' : `${engineName(what)} didn't connect`;
  return `${start}${fallback ? ` – using ${engineName(fallback)}` : ''}.`;
}
