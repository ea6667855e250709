// Recordings that wait in this browser go to the runtime when the link is back, and stand in their composers meanwhile.

import type { Attachment } from '../../../../common/records/message.ts';
import { addAttachments } from '../../conversation/chat-view/composer/attach-files.ts';
import { chatsById } from '../../data/chats/chat-store.ts';
import { draftOf, flushDraft, updateDraft } from '../../data/drafts/drafts.ts';
import { heldAttachment } from '../../data/files/held-recording.ts';
import { uploadAttachment } from '../../data/files/upload-file.ts';
import { heldRecordings } from '../takes/page-takes.ts';
import type { Held } from '../takes/recording-outbox.ts';
import { dictationFailedNotice, wantedOf } from './failed-dictation.ts';

/** Those whose composer had not shown them yet, by the id that it knows. */
const uploadedEarly = new Map<string, Attachment>();

export function flushHeldRecordings(): Promise<void> {
  return heldRecordings.flush(
    (recording, name, conversationId) => uploadAttachment(recording, name, { conversationId }),
    takeUploaded,
  );
}

export async function restoreHeldRecordings(): Promise<void> {
  for (const held of await heldRecordings.list()) {
    if (held.owner && chatsById.has(held.owner)) addAttachments(held.owner, [heldAttachment(held)]);
  }
  await flushHeldRecordings();
}

/** What the runtime knows it by, if it has been uploaded meanwhile. */
export function newestForm(attachment: Attachment): Attachment {
  const uploaded = uploadedEarly.get(attachment.fileId) ?? attachment;
  uploadedEarly.delete(attachment.fileId);
  return uploaded;
}

async function takeUploaded(held: Held, uploaded: Attachment): Promise<void> {
  const { owner, key } = held;
  if (!owner || !chatsById.has(owner)) {
    dictationFailedNotice(uploaded, wantedOf(key), 'The connection was down.');
    return;
  }
  const { fileId } = heldAttachment(held);
  const { attachments } = draftOf(owner);
  if (attachments.some((attachment) => attachment.fileId === fileId)) {
    const replaced = attachments.map((attachment) => (attachment.fileId === fileId ? uploaded : attachment));
    updateDraft(owner, { attachments: replaced });
    // Until it is saved, only the held recording outlives the page.
    await flushDraft(owner);
  } else uploadedEarly.set(fileId, uploaded);
}
