import { errorText, OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Services } from '../../services.ts';
import { rawAudioKind } from '../audio/audio-kind.ts';
import type { DecodedAudio } from '../audio/decode-recording.ts';
import { decodeRecording } from '../audio/decode-recording.ts';

export interface LocalHearing {
  fileId: string;
  mime: string;
  name: string;
  language?: string;
  dictation?: boolean;
}

const largeBytes = 32 * mebibyte;

/** The first 20 minutes of a stored recording. */
export async function recordingToHear(services: Services, { fileId, mime, name }: LocalHearing): Promise<DecodedAudio> {
  try {
    return await decodeRecording(services, fileId);
  } catch (error) {
    if (!(error instanceof OstrelError)) {
      services.log.warn('host audio decode failed', { error: errorText(error) });
      throwUnavailable('This recording could not be decoded on this PC.');
    }
    const isOwnRecording = rawAudioKind(mime, name) && (services.files.get(fileId)?.size ?? 0) <= largeBytes;
    if (error.code !== 'bad_request' || !isOwnRecording) throw error;
    throwBadRequest('This recording could not be read as WAV audio. Record again.');
  }
}
