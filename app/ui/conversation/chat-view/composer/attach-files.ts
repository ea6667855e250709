import type { Attachment } from '../../../../../common/records/message.ts';
import { showToast } from '../../../controls/notices/toasts.ts';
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

/** One content is attached once, however many files have it. */
export function withFiles(before: readonly Attachment[], added: readonly Attachment[]): Attachment[] {
  return added.reduce<Attachment[]>(
    (files, file) => {
      const same = files.find(({ fileId }) => fileId === file.fileId);
      if (same && same.name !== file.name)
        showToast({ title: 'Attached once', body: `${same.name} and ${file.name} have the same content.` });
      return [...files.filter((old) => old !== same), file];
    },
    [...before],
  );
}
