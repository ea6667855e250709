import { errorText } from '../../../../common/errors.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { keepUpload } from './kept-uploads.ts';
import { uploadAttachment, uploadRecordingFile } from './upload-file.ts';

interface WaitingUpload {
  file: File;
  /** The person took it out again. */
  signal: AbortSignal;
  /** Takes it off the list. */
  drop(): void;
}

/** One file after the other; those that go into a chat outlast the page. */
export async function uploadInTurn(
  uploads: readonly WaitingUpload[],
  onStored: (file: Attachment) => unknown,
  conversationId?: string,
): Promise<void> {
  const kept = uploads.map(async ({ file, signal }) => {
    if (conversationId === undefined) return undefined;
    const forget = await keepUpload(conversationId, file);
    if (signal.aborted) await forget();
    signal.addEventListener('abort', forget);
    return forget;
  });
  for (const [index, { file, signal, drop }] of uploads.entries()) {
    const isRecording = conversationId !== undefined && /^(audio|video)\//.test(file.type);
    const upload = isRecording ? uploadRecordingFile : uploadAttachment;
    await runOrNotify(async () => {
      const stored = await upload(file, file.name, { conversationId, signal }).catch((error) => {
        if (!signal.aborted) throw aboutFile(file.name, error);
      });
      if (stored && !signal.aborted) await onStored(stored);
    }, 'Upload failed');
    drop();
    await (await kept[index])?.();
  }
}

/** Of several files, the person learns which one failed. */
function aboutFile(name: string, error: unknown): Error {
  const text = errorText(error);
  return new Error(text.includes(name) ? text : `${name}: ${text}`);
}
