import type { Attachment } from '../../../../common/records/message.ts';
import { readFileBlob } from '../../data/files/read-file.ts';
import { maxUploadBytes, uploadSpeech } from '../../data/files/upload-file.ts';
import { session } from '../../foundation/link/session.ts';
import { takes } from '../takes/page-takes.ts';
import type { Transcript } from '../takes/transcript.ts';
import { spokenLanguage } from './words-of-take.ts';

/** Hears a recording that the runtime has, because the person asks for it. */
export async function hearAgain({ fileId, name }: Attachment, chatId?: string): Promise<Transcript> {
  // A colleague may have heard only what they have just said, so they say it again.
  if (session.peek()?.kind === 'person') await uploadSpeech(await readFileBlob(fileId, maxUploadBytes), name);
  return takes.hear(fileId, { language: spokenLanguage(), chatId });
}
