import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { errorText, OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { speechModels } from '../../../../common/models/local-speech-models.ts';
import {
  speechModelDir,
  speechModelPartPath,
  speechModelUnpackDir,
} from '../../../../machine/files/speech-model-places.ts';
import type { Services } from '../../../services.ts';
import { isBeingInstalled } from './install-speech-model.ts';

const voiceRemoved = ['voice.local', 'voiceRemoved'] as const;

/** Whoever has removed the voice here gets none again unasked. */
export function isVoiceRemoved({ kv }: Pick<Services, 'kv'>): boolean {
  return kv.get(...voiceRemoved) === true;
}

export async function removeSpeechModel(services: Services, id: string): Promise<void> {
  const { paths, settings, log, localSpeech, kv, clock } = services;
  const model = speechModels.find((known) => known.id === id) ?? throwBadRequest(`Unknown local speech model: ${id}.`);
  const { label, purpose } = model;
  const [folder, part] = [speechModelDir(paths.data, model), speechModelPartPath(paths.data, model)];
  if (isBeingInstalled(paths.data, model) || existsSync(speechModelUnpackDir(paths.data, model))) {
    throw new OstrelError('conflict', `${label} is still being downloaded. Try again when it is done.`);
  }
  if (!existsSync(folder) && !existsSync(part)) return;
  const choice = purpose === 'stt' ? 'localStt' : 'localTts';
  if (settings.get().voice[choice] === id) settings.update({ voice: { [choice]: '' } });
  if (purpose === 'tts') kv.set(...voiceRemoved, true, clock.now());
  try {
    await localSpeech.engine.unload(model);
    await rm(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 200 });
    await rm(part, { force: true });
  } catch (error) {
    log.warn('local speech model not removed', { model: id, error: errorText(error) });
    throw new OstrelError(
      'unavailable',
      `${label} could not be removed from this PC. Close what uses it and try again.`,
    );
  }
  log.info('local speech model removed', { model: id });
}
