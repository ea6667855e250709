import { languageHint } from '../../../common/dictation/language-hint.ts';
import { OstrelError } from '../../../common/errors.ts';
import { sttViaPlan } from '../../../common/models/routing-choice.ts';
import { planLoginToken } from '../../media/hearing/plan-login.ts';
import { removeSpeechModel } from '../../media/speech/install/remove-speech-model.ts';
import { systemLocale } from '../../storage/settings/system-locale.ts';
import type { Handler } from '../registrar.ts';

export const listLocalModels: Handler<'voice.localModels'> = (_, { services }) => services.localSpeech.models();

export const pullLocalModel: Handler<'voice.pullLocal'> = ({ id }, { services }) => services.localSpeech.pull(id);

export const speakLine: Handler<'voice.speak'> = (line, { services, signal }) =>
  services.localSpeech.speak({ ...line, signal });

export const removeLocalModel: Handler<'voice.removeLocal'> = async ({ id }, { services }) => {
  await removeSpeechModel(services, id);
  return { ok: true };
};

export const handOverPlanLogin: Handler<'voice.planLogin'> = async (
  { language, fresh = false, at, proof },
  { services, scope },
) => {
  const { planLoginProofs, settings, clock, outside, log } = services;
  if (!planLoginProofs.accept(scope, at, proof)) {
    const text = "The ChatGPT plan login goes only to the person's own Android phone, proven by its device key.";
    throw new OstrelError('forbidden', text);
  }
  if (!sttViaPlan(settings.get().routing)) {
    const text = 'Dictation on this PC goes to another choice than the ChatGPT plan (routing.stt).';
    throw new OstrelError('unavailable', text);
  }
  const login = await planLoginToken(services, fresh, clock.now());
  log.info('plan login to phone', { fresh });
  return { ...login, language: languageHint(language, systemLocale(outside.env).locale) };
};
