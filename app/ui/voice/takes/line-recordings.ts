// Recordings that wait in this browser and were sent with a line go up with it.

import type { Attachment } from '../../../../common/records/message.ts';
import { toastError } from '../../controls/notices/toasts.ts';
import { heldRecordingId } from '../../data/files/held-recording.ts';
import { uploadAttachment } from '../../data/files/upload-file.ts';
import { flushHeldRecordings } from '../dictation/send-held-recordings.ts';
import { heldRecordings } from './page-takes.ts';

interface SentLine {
  id: string;
  conversationId: string;
  attachments: Attachment[];
}

/** From now on they are the line's, and no longer the composer's. */
export async function giveRecordings({ id, attachments }: SentLine): Promise<void> {
  await each(attachments, (key) => heldRecordings.giveToLine(key, id));
}

/** Back into the composer, with a line that was refused. Without its chat, a notice offers to hear them. */
export async function takeRecordingsBack({ attachments }: SentLine, isChatGone: boolean): Promise<void> {
  await each(attachments, (key) => heldRecordings.takeBack(key, isChatGone));
  if (isChatGone) await flushHeldRecordings();
}

export async function dropRecordings({ attachments }: SentLine): Promise<void> {
  await each(attachments, (key) => heldRecordings.drop(key));
}

/** One whose sound is gone is left out. */
export async function uploadRecordings({ conversationId, attachments }: SentLine): Promise<Attachment[]> {
  const uploaded: Attachment[] = [];
  for (const attachment of attachments) {
    const key = heldRecordingId(attachment.fileId);
    const recording = key ? await heldRecordings.read(key) : undefined;
    if (recording) uploaded.push(await uploadAttachment(recording, attachment.name, { conversationId }));
    else if (!key) uploaded.push(attachment);
    else toastError('This device does not have it any more.', `Sent without “${attachment.name}”`);
  }
  return uploaded;
}

async function each(attachments: readonly Attachment[], work: (key: string) => Promise<void>): Promise<void> {
  for (const { fileId } of attachments) {
    const key = heldRecordingId(fileId);
    if (key) await work(key);
  }
}
