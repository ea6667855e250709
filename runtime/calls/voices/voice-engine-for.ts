import { OstrelError } from '../../../common/errors.ts';
import { serverBaseUrl } from '../../../common/models/server-base-url.ts';
import type { Services } from '../../services.ts';
import { geminiLive } from '../providers/gemini-live.ts';
import { gptRealtime } from '../providers/gpt-realtime.ts';
import { codexLive, gptLive } from '../providers/live/live-engines.ts';
import { billedVoice } from './billed-voice.ts';
import type { VoicePlan } from './held-voice.ts';
import { talkerEngine } from './talker-session.ts';
import type { VoiceEngine } from './voice-engine.ts';
import { voiceOnKey } from './voice-on-key.ts';

/** Every voice behind the one interface. Nothing is opened yet. */
export function voiceEngineFor(services: Services, plan: Omit<VoicePlan, 'config'>): VoiceEngine {
  const { chatId, callId, key, leg, candidate } = plan;
  const { account, offer } = candidate;
  const { id, model } = offer;
  const mute = (on: boolean) => leg.cut(on, key || undefined);
  if (id === 'talker')
    return talkerEngine({ services, chatId, callId, talker: () => services.calls.talker.in(callId) });
  if (!account) throw new OstrelError('unavailable', 'No account serves this voice.');
  if (id === 'codex-live') return codexLive(services, account, mute);
  const onKey = (voice: VoiceEngine) => billedVoice(services, voiceOnKey(services, voice, account.id), plan);
  if (id === 'gpt-live') return onKey(gptLive(services, account, mute));

  const openSocket = id === 'gemini-live' ? geminiLive : gptRealtime;
  return onKey(async (config, events, _, signal) => {
    const apiKey = await services.accounts.apiKey(account.id);
    if (!apiKey) throw new OstrelError('unavailable', `Realtime voice needs the API key of ${account.label}.`);
    const play = (pcm: Uint8Array) => leg.onAudio?.(pcm);
    const access = { services, key: apiKey, baseUrl: serverBaseUrl(account), model, play };
    return { session: await openSocket(access, config, events, signal) };
  });
}
