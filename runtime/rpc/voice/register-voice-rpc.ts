import { languageHint } from '../../../common/dictation/language-hint.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { isFileId } from '../../../common/ids.ts';
import { asText } from '../../../common/json.ts';
import { voiceMethods } from '../../../common/methods/voice.ts';
import { sttViaPlan } from '../../../common/models/routing-choice.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { joined } from '../../../common/text/wording.ts';
import { planLoginToken } from '../../media/hearing/plan-login.ts';
import { removeSpeechModel } from '../../media/speech/install/remove-speech-model.ts';
import { systemLocale } from '../../storage/settings/system-locale.ts';
import { personOfCall, requireColleague } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const transcribe: Handler<'voice.transcribe'> = (params, { services }) => services.stt.transcribe({ ...params });

/** Only a colleague's own recording from just now, once. The chat they name is not read to the transcriber. */
const transcribeForColleague: Handler<'voice.transcribe'> = async (params, context) => {
  const { speechLimits, stt, clock } = context.services;
  const colleague = requireColleague(context);
  const sent = sentOf(params);
  rejectUnknownParams(sent, Object.keys(voiceMethods['voice.transcribe'].fields));
  const { live, language, before, unasked, chatId: _checked } = params;
  const fileId = asText(sent.fileId).toLowerCase();
  if (!isFileId(fileId)) rejectParam('fileId', 'the id of a recorded utterance');

  const now = clock.now();
  if (!speechLimits.has(colleague.id, fileId, now)) {
    const details = { reason: 'not_your_utterance' };
    throw new OstrelError('forbidden', 'Only your own recording from just now can be transcribed, once.', { details });
  }
  speechLimits.refuseBusy(colleague.id);
  speechLimits.take(colleague.id, fileId, now);
  try {
    return await speechLimits.hear(colleague.id, () => stt.transcribe({ fileId, language, before, live, unasked }));
  } catch (error) {
    speechLimits.note(colleague.id, fileId, now);
    throw error;
  }
};

const retranscribe: Handler<'voice.retranscribe'> = async ({ messageId, elsewhere }, context) => {
  const { services, scope } = context;
  if (elsewhere && !isOwnWindowOrDevice(scope))
    throw new OstrelError('forbidden', 'Only the person lets a recording leave home.');
  const details = { messageId };
  const line = services.chats.messageStore.get(messageId) ?? throwNotFound('Message', details);
  if (line.authorKind !== 'human' || line.authorId !== personOfCall(context)) {
    throw new OstrelError('forbidden', 'Only your own recordings can be heard again.');
  }
  if (!line.meta.dictation?.failed)
    throw new OstrelError('conflict', 'This message has no failed recording to hear again.');
  const { heard, why } = await services.voiceNotes.retry(line, elsewhere);
  if (heard) return { ok: true };
  const text = joined(' ', ['This recording could not be heard this time; it stays here to try again.', why]);
  throw new OstrelError('unavailable', text, { details });
};

const listLocalModels: Handler<'voice.localModels'> = (_, { services }) => services.localSpeech.models();

const pullLocalModel: Handler<'voice.pullLocal'> = ({ id }, { services }) => services.localSpeech.pull(id);

const speakLine: Handler<'voice.speak'> = (line, { services, signal }) =>
  services.localSpeech.speak({ ...line, signal });

const removeLocalModel: Handler<'voice.removeLocal'> = async ({ id }, { services }) => {
  await removeSpeechModel(services, id);
  return { ok: true };
};

const handOverPlanLogin: Handler<'voice.planLogin'> = async (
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

export const registerVoiceRpc = registrar(voiceMethods, {
  'voice.retranscribe': { agent: 'open', run: retranscribe },
  'voice.transcribe': { agent: 'open', run: transcribe, forColleague: transcribeForColleague },
  'voice.localModels': { agent: 'open', run: listLocalModels },
  'voice.pullLocal': { agent: 'setup', secure: true, run: pullLocalModel },
  'voice.speak': { agent: 'open', run: speakLine },
  'voice.removeLocal': { agent: 'setup', run: removeLocalModel },
  'voice.planLogin': { agent: 'open', secure: true, run: handOverPlanLogin },
});
