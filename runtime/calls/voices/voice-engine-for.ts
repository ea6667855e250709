import { OstrelError } from '../../../common/errors.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import type { Services } from '../../services.ts';
import { codexLive, gptLive } from '../providers/live/live-engines.ts';
import { billedVoice } from './billed-voice.ts';
import type { VoicePlan } from './held-voice.ts';
import { realtimeProfile } from './realtime-profile.ts';
import { socketVoice } from './socket-voice.ts';
import { talkerEngine } from './talker-session.ts';
import type { VoiceEngine } from './voice-engine.ts';

/** Every voice behind the one interface. Nothing is opened yet. */
export function voiceEngineFor(services: Services, plan: Omit<VoicePlan, 'config'>): VoiceEngine {
  const { chatId, callId, key, leg, candidate } = plan;
  const { account, offer } = candidate;
  const mute = (on: boolean) => leg.cut(on, key || undefined);
  if (offer.id === 'talker') {
    return talkerEngine({ services, talker: services.calls.talker, chatId, callId });
  }
  if (!account) throw new OstrelError('unavailable', 'No account serves this voice.');
  if (offer.id === 'codex-live') return codexLive(services, account, mute);
  if (offer.id === 'gpt-live') return billedVoice(services, gptLive(services, account, mute), plan);

  const profile = realtimeProfile(account);
  if (profile?.engine !== offer.id) throw new Error(`The account ${account.label} cannot serve ${offer.id}.`);
  const voice = socketVoice({
    services,
    candidate,
    onAudio: (pcm) => leg.onAudio?.(pcm),
    async connect() {
      const key = await services.accounts.apiKey(account.id);
      if (!key) throw new OstrelError('unavailable', `Realtime voice needs the API key of ${account.label}.`);
      return profile.connect({ services, key, baseUrl: serverBaseUrl(account) });
    },
  });
  return billedVoice(services, voice, plan);
}
