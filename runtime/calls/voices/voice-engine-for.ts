import { OstrelError } from '../../../common/errors.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import { ifBuilt, refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../services.ts';
import { realtimeProfile } from './realtime-profile.ts';
import { socketVoice } from './socket-voice.ts';
import { talkerEngine } from './talker-session.ts';
import type { VoiceCandidate, VoiceEngine } from './voice-engine.ts';
import { engineLabels } from './voice-offers.ts';

export interface VoicePlace {
  chatId: string;
  callId: string;
  /** As whom it speaks. */
  agentId: string;
  /** The sound of a socket voice, for the device that plays it. */
  onAudio(pcm: Uint8Array): void;
}

/** Every voice behind the one interface. Nothing is opened yet. */
export function voiceEngineFor(services: Services, candidate: VoiceCandidate, place: VoicePlace): VoiceEngine {
  const { account, offer } = candidate;
  const { chatId, callId, agentId, onAudio } = place;
  if (offer.id === 'talker') {
    const talker = ifBuilt(services.talker);
    if (!talker) throw new OstrelError('unavailable', 'The free voice is not running in this runtime.');
    return talkerEngine({ services, talker, chatId, callId });
  }
  if (!account) throw new OstrelError('unavailable', 'No account serves this voice.');
  if (offer.id === 'codex-live' || offer.id === 'gpt-live') refuseNotBuilt(`the voice ${engineLabels[offer.id]}`);

  const profile = realtimeProfile(account);
  if (profile?.engine !== offer.id) throw new Error(`The account ${account.label} cannot serve ${offer.id}.`);
  return socketVoice({
    services,
    candidate,
    agentId,
    onAudio,
    async connect() {
      const key = await services.accounts.apiKey(account.id);
      if (!key) throw new OstrelError('unavailable', `Realtime voice needs the API key of ${account.label}.`);
      return profile.connect({ services, key, baseUrl: serverBaseUrl(account) });
    },
  });
}
