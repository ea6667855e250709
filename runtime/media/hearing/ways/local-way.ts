import { markUnsureWords } from '../../../../common/dictation/mark-unsure-words.ts';
import { OstrelError, throwBadRequest } from '../../../../common/errors.ts';
import { canDecode, hostDecodesAudio } from '../../audio/audio-kind.ts';
import type { HearingJob, SttWay } from '../hearing-job.ts';
import { requireWords, skipped } from '../hearing-job.ts';

/** This PC's own speech model. */
export function localWay(job: HearingJob): SttWay {
  const { services, file, language, dictation, live } = job;
  const local = services.localSpeech;
  if (!local.sttModel()) return skipped('no local speech model');
  return {
    async run() {
      const { id, mime, name } = file;
      const hostDecodes = hostDecodesAudio(services);
      if (!canDecode(mime, name, hostDecodes)) {
        throwBadRequest(
          hostDecodes
            ? "This device's speech model cannot read this recording format."
            : "This device's speech model reads WAV recordings only; this recording is compressed.",
        );
      }
      const heard = await local.hear({ fileId: id, mime, name, language, dictation }).catch((error) => {
        if (error instanceof OstrelError) services.log.info('local transcription falls back', { code: error.code });
        throw error;
      });
      // A mark inside a secret would keep it from being recognised and masked.
      const marksWords = dictation && !live && services.secrets.redact(heard.text) === heard.text;
      return requireWords(job, marksWords ? { ...heard, text: markUnsureWords(heard.text, heard.words ?? []) } : heard);
    },
  };
}
