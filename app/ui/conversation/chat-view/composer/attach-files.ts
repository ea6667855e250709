import type { Attachment } from '../../../../../common/records/message.ts';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { draftOf, updateDraft } from '../../../data/drafts/drafts.ts';
import { SignalMap } from '../../../data/signal-map.ts';

/** By chat, so that an upload goes on, and shows, when the person has been elsewhere meanwhile. */
const uploads = new SignalMap<readonly string[]>();

export function uploadingNames(chatId: string): readonly string[] {
  return uploads.get(chatId) ?? [];
}

export function addUploading(chatId: string, names: readonly string[]): void {
  uploads.set(chatId, [...uploadingNames(chatId), ...names]);
}

export function removeUploading(chatId: string, name: string): void {
  const names = uploadingNames(chatId);
  uploads.set(chatId, names.toSpliced(names.indexOf(name), 1));
}

/** Uploads one file after the other into the chat's draft. */
export async function attachFiles(chatId: string, files: readonly File[]): Promise<void> {
  addUploading(
    chatId,
    files.map(({ name }) => name),
  );
  for (const file of files) {
    await runOrNotify(() => attachFile(chatId, file), 'Upload failed');
    removeUploading(chatId, file.name);
  }
}

async function attachFile(conversationId: string, file: File): Promise<void> {
  const { uploadAttachment, uploadRecordingFile } = await import('../../../data/files/upload-file.ts');
  const upload = /^(audio|video)\//.test(file.type) ? uploadRecordingFile : uploadAttachment;
  addAttachments(conversationId, [await upload(file, file.name, { conversationId })]);
}

export function addAttachments(chatId: string, added: readonly Attachment[]): void {
  const others = draftOf(chatId).attachments.filter((old) => !added.some(({ fileId }) => fileId === old.fileId));
  updateDraft(chatId, { attachments: [...others, ...added] });
}
