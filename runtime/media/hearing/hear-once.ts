import { attempt } from '../../../common/attempt.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { Hearing } from '../../../common/records/hearing.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import type { Services } from '../../services.ts';
import { maxWholeAudioBytes } from '../audio/decode-raw-file.ts';
import { hasVoice } from '../audio/has-voice.ts';
import { heardElsewhere } from './heard-elsewhere.ts';
import { hearingChain } from './hearing-chain.ts';
import type { HearingOptions } from './hearing-job.ts';
import { uploadExtension } from './http/upload-format.ts';
import { cachedTranscript, storeTranscript } from './stored-transcript.ts';

/** Hears a recording that has no transcript yet, and stores what was heard, cleaned of secrets. */
export async function hearOnce(services: Services, fileId: string, options: HearingOptions): Promise<Hearing> {
  const { db, files, secrets, log } = services;
  const stored = cachedTranscript(db, fileId);
  if (stored) return { text: stored };
  const file = files.get(fileId);
  if (!file) throw new OstrelError('not_found', 'The recording was not found. Record again.');
  if (file.size === 0) throwBadRequest('The recording is empty. Record again.');
  const known = options.purpose === 'file' ? await heardElsewhere(services, fileId) : undefined;
  if (known) {
    storeTranscript(services, fileId, { text: known });
    return { text: known };
  }
  if (await isVoiceless(services, file)) {
    log.info('recording without voice', { bytes: file.size });
    return { text: '' };
  }
  const heard = await hearingChain(services, file, options);
  const text = attempt(() => secrets.redact(heard.text)) ?? heard.text;
  // The single words would still spell what was taken out of the text.
  const { segments, words, ...withoutWords } = heard;
  const hearing = text === heard.text ? heard : { ...withoutWords, text };
  storeTranscript(services, fileId, hearing);
  return hearing;
}

async function isVoiceless({ files }: Services, { id, mime, name, size }: StoredFile): Promise<boolean> {
  if (uploadExtension(mime, name) !== 'wav' || size > maxWholeAudioBytes) return false;
  return (await files.read(id).then(hasVoice, () => undefined)) === false;
}
