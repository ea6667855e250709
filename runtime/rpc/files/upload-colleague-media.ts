import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { sentOf } from '../../../common/fields/fields.ts';
import { rejectParam, rejectUnknownParams } from '../../../common/fields/params.ts';
import { base64Field } from '../../../common/methods/files.ts';
import { safeFileName } from '../../../machine/files/safe-file-name.ts';
import { maxUtteranceBytes, speechWindowMs } from '../../media/speech-limits.ts';
import { recordColleagueUpload } from '../../visibility/colleague-uploads.ts';
import { readBase64 } from '../base64.ts';
import { requireColleague } from '../callers/colleague-caller.ts';
import type { Handler } from '../registrar.ts';

const screenshotType = /^image\/(?:jpeg|png|webp)$/i;
const speechType = /^audio\/[a-z\d.+-]+(?:;.*)?$/i;
const speechName = /\.(?:webm|ogg|oga|opus|m4a|mp4|mp3|wav|aac|flac)$/i;

/** A colleague's `files.upload`: only what they said or a screenshot. Their attachments come in chunks. */
export const uploadColleagueMedia: Handler<'files.upload'> = async (params, context) => {
  const { db, files, clock, speechLimits } = context.services;
  const colleague = requireColleague(context);
  const sent = sentOf(params);
  rejectUnknownParams(sent, ['name', 'mime', 'dataBase64']);
  const { name, mime } = params;
  const isScreenshot = screenshotType.test(mime ?? '');
  if (!isScreenshot && !(mime ? speechType.test(mime) : speechName.test(name))) {
    const details = { reason: 'utterance_only' };
    throw new OstrelError('forbidden', 'Only recorded speech and screenshots can be sent from here.', { details });
  }
  const bytes = readBase64(base64Field(maxUtteranceBytes).read(sent, 'dataBase64'), 'dataBase64');
  if (bytes.length === 0) rejectParam('dataBase64', 'recorded audio');
  if (bytes.length > maxUtteranceBytes) throwBadRequest('This recording is too long. Say it in shorter parts.');
  const before = clock.now();
  speechLimits.admit(colleague.id, bytes.length, before);

  const stored = await files.put(bytes, name, mime);
  // The stored name and time may be those of somebody else who sent the same bytes.
  const file = { ...stored, name: safeFileName(name), createdAt: clock.now() };
  if (isScreenshot) recordColleagueUpload(db, colleague.id, '', file);
  else {
    speechLimits.note(colleague.id, file.id, file.createdAt);
    if (stored.createdAt >= before) files.reclaim([file.id], file.createdAt + speechWindowMs);
  }
  return file;
};
