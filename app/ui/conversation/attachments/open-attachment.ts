import { signal } from '@preact/signals';
import { uploadLimits } from '../../../../common/methods/files.ts';
import { fileKind, textKind } from '../../../../common/paths/file-kind.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { fileObjectUrl, inMemoryLimit } from '../../data/files/file-urls.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { viewedFile } from '../../foundation/page-signals.ts';
import { isPcWindow } from '../../foundation/platform.ts';

/** The ids of the files that are being opened now. */
export const openingFiles = signal<readonly string[]>([]);

/** In the viewer where it can show the file. */
export function openAttachment(attachment: Attachment): void {
  if (opensInViewer(attachment)) viewedFile.value = attachment;
  else void openStoredFile(attachment);
}

/** With the system in the desktop window; a browser downloads it. */
export async function openStoredFile({ fileId, name }: Attachment): Promise<void> {
  if (openingFiles.peek().includes(fileId)) return;
  openingFiles.value = [...openingFiles.peek(), fileId];
  await runOrNotify<unknown>(
    () => (isPcWindow ? rpc.call('files.open', { id: fileId }) : saveStoredFile(fileId, name)),
    'Could not open file',
  );
  openingFiles.value = openingFiles.peek().filter((id) => id !== fileId);
}

export async function saveStoredFile(fileId: string, name: string): Promise<void> {
  const href = await fileObjectUrl(fileId, uploadLimits.totalBytes);
  Object.assign(document.createElement('a'), { href, download: name }).click();
}

export function tooLargeToSave(size: number): boolean {
  return size > uploadLimits.totalBytes;
}

export async function showFileInFolder({ fileId }: Attachment): Promise<void> {
  await runOrNotify(() => rpc.call('files.open', { id: fileId, reveal: true }), 'Could not show the file');
}

function opensInViewer({ mime, name, size }: Attachment): boolean {
  const kind = fileKind(mime, name);
  if (kind === 'image' || kind === 'video') return size <= inMemoryLimit;
  if (isPcWindow) return false;
  return kind === 'audio' ? size <= inMemoryLimit : textKind(mime, name) !== undefined && size <= mebibyte;
}
