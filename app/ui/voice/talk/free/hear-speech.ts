import { dropUndefined } from '../../../../../common/columns.ts';
import { languageTag } from '../../../../../common/dictation/language-tag.ts';
import { errorText } from '../../../../../common/errors.ts';
import type { Hearing } from '../../../../../common/records/hearing.ts';
import { SerialQueue } from '../../../../../common/serial-queue.ts';
import { secondMs } from '../../../../../common/time/durations.ts';
import { uploadSpeech } from '../../../data/files/upload-file.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { errorDetails } from '../../../foundation/link/rpc-error.ts';
import { session } from '../../../foundation/link/session.ts';
import { spokenLanguage } from '../../dictation/words-of-take.ts';

const limitMs = 130 * secondMs;

export interface Heard {
  fileId: string;
  /** Missing when nothing could hear it; empty when there were no words. */
  text?: string;
  by?: Hearing['by'];
  /** Why nothing here can hear before the person has changed something. */
  deaf?: string;
}

/** A colleague's recordings are heard one at a time. */
const hearings = new SerialQueue();
let lastHeardBy: Hearing['by'];

/** The PC itself hears, so that a try costs nothing. */
export function hearsForFree(): boolean {
  return lastHeardBy === 'local' && session.peek()?.kind !== 'person';
}

/** What was said to the chat. Fails when the recording does not reach the runtime. */
export async function hearSpeech(recording: Blob, chatId?: string): Promise<Heard> {
  const { id: fileId } = await uploadSpeech(recording, 'Utterance.wav');
  const language = languageTag(spokenLanguage());
  const asked = { fileId, live: true as const, ...(language && { language }), ...(chatId && { chatId }) };
  let deaf: string | undefined;
  const heard = await hearings
    .run(() => rpc.call('voice.transcribe', asked, limitMs))
    .catch((error) => {
      console.warn('[voice] an utterance was not transcribed', error);
      if (errorDetails(error).deaf === true) deaf = errorText(error);
    });
  if (!heard) return dropUndefined({ fileId, deaf });
  lastHeardBy = heard.by ?? lastHeardBy;
  return { fileId, text: heard.text.trim(), by: heard.by };
}
