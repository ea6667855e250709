import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { VoiceSample } from '../../../common/methods/agents.ts';
import { sameToneVoice, voiceById, voicesForAccounts } from '../../../common/models/realtime-voices.ts';
import { generationRoutes } from '../../media/making/routes/generation-routes.ts';
import { runGeneration } from '../../media/making/run-generation.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

const voiceSampleText = "Hi, this is my voice. I'm glad to work with you.";

/** By voice: a sample costs money, so it is made once in a runtime's life. */
const voiceSampleCache = new WeakMap<Services, Map<string, VoiceSample>>();

export const listVoices: Handler<'agents.voices'> = (_, context) => {
  const { agents, accounts } = context.services;
  const team = agents.list();
  return voicesForAccounts(accounts.list()).map((voice) => ({
    ...voice,
    takenBy: team
      .filter((agent) => sameToneVoice(voice.provider, agent.voice?.name?.trim() ?? '') === voice.id)
      .map(({ name }) => name),
  }));
};

export const voiceSample: Handler<'agents.voiceSample'> = async (params, { services, signal }) => {
  const { id } = voiceById(params.voice) ?? throwBadRequest('This voice is not on the list.');
  const samples = voiceSampleCache.get(services) ?? new Map<string, VoiceSample>();
  voiceSampleCache.set(services, samples);
  const known = samples.get(id);
  if (known) return known;

  const { first } = generationRoutes(services, 'speech');
  if (first?.via !== 'model') {
    throw new OstrelError(
      'unavailable',
      'Add an OpenAI or Gemini key to play a sample (Settings › Models). A ChatGPT plan alone has no speech model.',
    );
  }
  const request = { prompt: '', text: voiceSampleText, voice: id, language: 'en', format: 'mp3' } as const;
  const { bytes, mime } = await runGeneration(services, { first }, request, { signal });
  const sample = { audio: bytes.toString('base64'), mime };
  samples.set(id, sample);
  return sample;
};
