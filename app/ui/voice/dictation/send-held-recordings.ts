// Recordings that wait in this browser go to the runtime when the link is back, and stand in their composers meanwhile.

import type { Attachment } from '../../../../common/records/message.ts';
import { addAttachments } from '../../conversation/chat-view/composer/attach-files.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { draftOf, flushDraft, updateDraft } from '../../data/drafts/drafts.ts';
import { heldAttachment } from '../../data/files/held-recording.ts';
import { heldRecordings, uploadRecording } from '../takes/page-takes.ts';
import type { Held } from '../takes/recording-outbox.ts';
import { dictationFailedNotice } from './failed-dictation.ts';
import { wordsPlace } from './spoken-fields.ts';

export function flushHeldRecordings(): Promise<void> {
  return heldRecordings.flush(uploadRecording, takeUploaded);
}

export async function restoreHeldRecordings(): Promise<void> {
  for (const held of await heldRecordings.list()) {
    if (held.owner && chatsById.has(held.owner)) addAttachments(held.owner, [heldAttachment(held)]);
  }
  await flushHeldRecordings();
}

async function takeUploaded(held: Held, uploaded: Attachment): Promise<void> {
  const { owner } = held;
  if (!owner || !chatsById.has(owner)) {
    dictationFailedNotice(uploaded, await wordsPlace(owner), 'The connection was down.');
    return;
  }
  const { fileId } = heldAttachment(held);
  // A page that died before it forgot the recording may have uploaded it already.
  const attachments = draftOf(owner).attachments.filter((attachment) => attachment.fileId !== uploaded.fileId);
  const place = attachments.findIndex((attachment) => attachment.fileId === fileId);
  // What another tab has recorded does not show here yet, and that tab may be gone.
  updateDraft(owner, { attachments: attachments.toSpliced(place < 0 ? attachments.length : place, 1, uploaded) });
  // Until it is saved, only the held recording outlives the page.
  await flushDraft(owner);
}
