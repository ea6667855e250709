import type { Attachment } from '../../../../common/records/message.ts';
import { addAttachments, uploadsInto } from '../../conversation/chat-view/composer/attach-files.ts';
import { flushDraft } from '../../data/drafts/drafts.ts';
import { uploadRecordingFile } from '../../data/files/upload-file.ts';
import { SignalMap } from '../../data/signal-map.ts';
import { attachingChats } from '../voice-state.ts';
import type { Take } from './recording.ts';
import { recordingName } from './recording-names.ts';

const running = new Map<string, Promise<Attachment>>();
/** From 0 to 1, by chat. */
export const attachProgress = new SignalMap<number>();

/** Puts a take into the chat's draft, one at a time. It goes on when the person goes elsewhere. */
export function attachRecording(chatId: string, take: Take): Promise<Attachment> {
  const before = running.get(chatId);
  if (before) return before;
  const attaching = attach(chatId, take).finally(() => {
    running.delete(chatId);
    attachProgress.delete(chatId);
    tell();
  });
  running.set(chatId, attaching);
  tell();
  return attaching;
}

async function attach(conversationId: string, { blob, mime, kept }: Take): Promise<Attachment> {
  const type = mime.split(';')[0] || blob.type || 'application/octet-stream';
  const name = (blob instanceof File && blob.name) || recordingName(type);
  const onProgress = (share: number) => attachProgress.set(conversationId, share);
  onProgress(0);
  const file = blob.slice(0, blob.size, type);
  const drop = uploadsInto(conversationId).show({ name });
  const uploading = uploadRecordingFile(file, name, { conversationId, onProgress });
  const attachment = await uploading.finally(drop);
  addAttachments(conversationId, [attachment]);
  await flushDraft(conversationId);
  await kept.drop();
  return attachment;
}

function tell(): void {
  attachingChats.value = new Set(running.keys());
}
