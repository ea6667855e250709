import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { isFileId } from '../../../common/ids.ts';
import { asText } from '../../../common/json.ts';
import { voiceMethods } from '../../../common/methods/voice.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { requireColleague } from '../callers/colleague-caller.ts';
import { personOfCall } from '../callers/person-of-call.ts';
import type { Handler } from '../registrar.ts';

export const transcribe: Handler<'voice.transcribe'> = (params, { services }) => services.stt.transcribe({ ...params });

/** Only a colleague's own recording from just now, once. The chat they name is not read to the transcriber. */
export const transcribeForColleague: Handler<'voice.transcribe'> = async (params, context) => {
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

export const retranscribe: Handler<'voice.retranscribe'> = async ({ messageId, elsewhere }, context) => {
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
  if (await services.voiceNotes.retry(line, elsewhere)) return { ok: true };
  throw new OstrelError('unavailable', 'This recording could not be heard this time; it stays here to try again.', {
    details,
  });
};
