import type { CallVoice } from '../../../common/records/call.ts';
import type { Services } from '../../services.ts';
import { type LiveCall, mainVoice } from '../hub/live-call.ts';
import { voiceBrief } from '../words/brief/voice-brief.ts';
import { voiceAgentOf } from '../words/voice-agent.ts';
import type { VoiceLeg, VoicePlan } from './held-voice.ts';
import { voiceConfig } from './voice-config.ts';
import type { VoiceCandidate } from './voice-engine.ts';
import { voiceTransports } from './voice-offers.ts';

export interface Opening {
  chatId: string;
  callId: string;
  leg: VoiceLeg;
  /** For an agent's own voice beside the main one. */
  ownOf?: string;
}

/** As whom the voice speaks and what it goes by. `besides`: the name of the call's main voice, for an agent's own one. */
export function voicePlan(
  services: Services,
  call: LiveCall,
  candidate: VoiceCandidate,
  { chatId, callId, leg, ownOf: key = mainVoice }: Opening,
  besides = '',
): VoicePlan {
  const agentId = key || call.speaker() || voiceAgentOf(services, chatId);
  const isTalker = candidate.offer.id === 'talker';
  const brief = isTalker ? '' : voiceBrief(services, call, key, services.calls.live.digest);
  const asked = { agentId, brief, source: leg.source, ...(key && { besides }) };
  return { chatId, callId, key, agentId, leg, candidate, config: voiceConfig(services, asked) };
}

/** The voice as the call's state has it. */
export function shownVoice({ account, offer }: VoiceCandidate): CallVoice {
  const { id: engine, model, paid, unofficial } = offer;
  return {
    ...{ engine, model, transport: voiceTransports[engine], paid, mode: 'live', wordsSpoken: 0 },
    ...(account && { account: account.label }),
    ...(unofficial && { unofficial }),
  };
}
