import { languageCode } from '../dictation/language-tag.ts';
import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import { speechModels } from '../models/local-speech-models.ts';
import type { Hearing, LocalSpeechModels, PlanLoginToken, SpokenAudio } from '../records/hearing.ts';
import { reading, repeatable } from './method.ts';

function matching(max: number, pattern: RegExp, expected: string) {
  return is.text(max).map((value, key) => (pattern.test(value) ? value : rejectParam(key, expected)));
}

function modelId(...more: string[]) {
  const ids = [...speechModels.map(({ id }) => id), ...more];
  return is
    .text(80)
    .map((id, key) => (ids.includes(id) ? id : rejectParam(key, 'a local speech model id from voice.localModels')));
}

const language = matching(languageCode.max, languageCode.pattern, 'a language code like "de" or "en-US"').maybe();

const flag = is
  .anything<true>()
  .map((value, key) => (value === undefined || value === true ? value : rejectParam(key, 'true or left out')));

export const voiceMethods = {
  'voice.retranscribe': repeatable().takesOnly('Hears a voice note again that could not be heard.', {
    messageId: is.id,
    elsewhere: flag.about('true when the person lets it be heard elsewhere, though whoever it is for works at home.'),
  }),
  'voice.transcribe': reading<Hearing>().takesOnly('Turns an uploaded recording into text, as a dictation.', {
    fileId: is.fileId,
    language,
    chatId: is.text(64, { allowEmpty: true }).maybe(),
    before: is.lines(2000, { allowEmpty: true }).maybe().about('What was said just before.'),
    live: flag.about('true while the person is still talking.'),
    unasked: flag.about('true when nobody asked for it: what may have been billed before is not sent out again.'),
  }),
  'voice.localModels': reading<LocalSpeechModels>().takesOnly('The speech models that can run on this PC.'),
  'voice.pullLocal': repeatable().takesOnly('Downloads a local speech model and chooses it.', {
    id: modelId('ced-mini'),
  }),
  'voice.speak': reading<SpokenAudio>().takesOnly("Speaks one line with this PC's voice.", {
    text: is.lines(2000),
    voice: matching(16, /^\d\d?$/, 'a speaker number like "0"').maybe(),
    language,
  }),
  'voice.removeLocal': repeatable().takesOnly('Removes a downloaded speech model from this PC.', { id: modelId() }),
  'voice.planLogin': repeatable<PlanLoginToken & { language?: string }>().takesOnly(
    "Hands the ChatGPT plan's login to the person's own phone, for its dictation.",
    { language, fresh: flag, at: is.integer(0), proof: is.text(200) },
  ),
};
