import { removeSpeechModel } from '../../media/speech/install/remove-speech-model.ts';
import type { Handler } from '../registrar.ts';

export const listLocalModels: Handler<'voice.localModels'> = (_, { services }) => services.stt.localModels();

export const pullLocalModel: Handler<'voice.pullLocal'> = ({ id }, { services }) => services.stt.pullLocal(id);

export const speakLine: Handler<'voice.speak'> = ({ text, voice, language }, { services, signal }) =>
  services.stt.speak({ text, voice, language, signal });

export const removeLocalModel: Handler<'voice.removeLocal'> = async ({ id }, { services }) => {
  await removeSpeechModel(services, id);
  return { ok: true };
};
