import { type Attachment, withFiles } from '../../../../../common/records/message.ts';
import { draftOf, flushDraft, updateDraft } from '../../../data/drafts/drafts.ts';
import { RunningUploads } from '../../../data/files/running-uploads.ts';

const uploads = new Map<string, RunningUploads>();

/** They go on, and show, when the person has been elsewhere meanwhile. */
export function uploadsInto(chatId: string): RunningUploads {
  const running = uploads.get(chatId) ?? new RunningUploads((file) => attach(chatId, file), chatId);
  uploads.set(chatId, running);
  return running;
}

function attach(chatId: string, file: Attachment): Promise<void> {
  addAttachments(chatId, [file]);
  return flushDraft(chatId);
}

export function attachFiles(chatId: string, files: readonly File[]): Promise<void> {
  return uploadsInto(chatId).add(files);
}

export function addAttachments(chatId: string, added: readonly Attachment[]): void {
  updateDraft(chatId, { attachments: withFiles(draftOf(chatId).attachments, added) });
}
