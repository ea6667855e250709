import { voiceFor } from '../../../common/models/realtime-voices.ts';
import type { NothingElse } from '../../../common/nothing-else.ts';
import type { AgentVoice } from '../../../common/records/agent.ts';
import type { CallVoice } from '../../../common/records/call.ts';
import type { VoiceCandidate } from '../../../common/records/voice-offer.ts';
import { vocabularyOf } from '../../media/hearing/dictation-context.ts';
import { speedFor, voiceTraits } from '../../models/voices/voice-offers.ts';
import type { Services } from '../../services.ts';
import { isPersonSource } from '../../visibility/whose-voice.ts';
import { type LiveCall, mainVoice } from '../hub/live-call.ts';
import { voiceBrief } from '../words/brief/voice-brief.ts';
import { voiceAgentOf } from '../words/voice-agent.ts';
import type { VoiceLeg, VoicePlan } from './held-voice.ts';
import { outsideInstructions } from './outside-texts.ts';

const mouthVoices = 'cove cedar ash echo ballad verse marin coral sage shimmer alloy'.split(' ');

export interface Opening {
  chatId: string;
  callId: string;
  leg: VoiceLeg;
  /** For an agent's own voice beside the main one. */
  ownOf?: string;
}

/** As whom the voice speaks and what it goes by. `besides`: the name of the call's main voice, which no other one shares. */
export function voicePlan(
  services: Services,
  call: LiveCall,
  candidate: VoiceCandidate,
  { chatId, callId, leg, ownOf: key = mainVoice }: Opening,
  besides = '',
): VoicePlan {
  const agentId = key || call.speaker() || voiceAgentOf(services, chatId);
  const { name, speed: ownSpeed, ...rest }: AgentVoice = services.agents.get(agentId)?.voice ?? {};
  rest satisfies NothingElse;
  const voice = name ?? (key ? otherVoice(agentId, besides) : undefined);
  const speed = speedFor(candidate.offer.id, ownSpeed);
  const plan = { chatId, callId, key, agentId, leg, candidate };
  if (!isPersonSource(leg.source))
    return { ...plan, config: { voice, speed, instructions: outsideInstructions(services, agentId, chatId) } };
  const isTalker = candidate.offer.id === 'talker';
  const instructions = isTalker ? '' : voiceBrief(services, call, key, services.calls.live.digest);
  return { ...plan, config: { voice, speed, instructions, vocabulary: vocabularyOf(services) } };
}

/** The same one for the same agent. */
function otherVoice(agentId: string, besides: string): string {
  let at = 0;
  for (const char of agentId) at = (at * 31 + char.charCodeAt(0)) % 2 ** 32;
  const taken = voiceFor('openai', besides, ['cove'], 'cove');
  const [first = '', second = ''] = [at, at + 1].map((index) => mouthVoices[index % mouthVoices.length]);
  return first === taken ? second : first;
}

/** The voice as the call's state has it. */
export function shownVoice({ account, offer }: VoiceCandidate): CallVoice {
  const { id: engine, model, paid, unofficial } = offer;
  return {
    engine,
    model,
    transport: voiceTraits[engine].transport,
    paid,
    mode: 'live',
    wordsSpoken: 0,
    ...(account && { account: account.label }),
    ...(unofficial && { unofficial }),
  };
}
