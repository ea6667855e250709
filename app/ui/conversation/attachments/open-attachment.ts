import { signal } from '@preact/signals';
import { isFileId } from '../../../../common/ids.ts';
import { fileKind, textKind } from '../../../../common/paths/file-kind.ts';
import type { Attachment } from '../../../../common/records/message.ts';
import { chatSpace } from '../../../../common/records/side-tabs.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { saveStoredFile } from '../../data/files/save-stored-file.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { activeChatId } from '../../foundation/routes/router.ts';
import { openPane } from '../../pane/tabs/open-pane.ts';
import { isAudioAttachment } from './attachment-kinds.ts';

/** The ids of the files that are being opened now. */
export const openingFiles = signal<readonly string[]>([]);

/** In the side pane where that can show the file. */
export function openAttachment(attachment: Attachment): void {
  const { fileId, name, mime } = attachment;
  if (!showsInPane(attachment)) {
    openStoredFile(attachment);
    return;
  }
  // The pane says what is wrong.
  fetchAsked(fileId).catch(() => {});
  const conversationId = activeChatId.peek();
  // The video tab lists the chat's videos, which a colleague may not do.
  if (conversationId && mime.startsWith('video/') && !isAudioAttachment(attachment) && canCall('media.list'))
    openPane({ kind: 'video', conversationId, fileId }, { space: chatSpace(conversationId) });
  else openInChatPane(fileId, name);
}

/** What was too long to come by itself lies on another PC until somebody presses it. */
async function fetchAsked(id: string): Promise<void> {
  if (isFileId(id)) await rpc.call('files.get', { id, asked: true });
}

/** In the pane of the chat on screen, when there is one. */
export function openInChatPane(fileId: string, name?: string): void {
  const chatId = activeChatId.peek();
  openPane({ kind: 'media', fileId, ...(name && { name }) }, chatId ? { space: chatSpace(chatId) } : {});
}

/** With the system in the desktop window; a browser downloads it. */
async function openStoredFile({ fileId: id, ...file }: Attachment): Promise<void> {
  if (openingFiles.peek().includes(id)) return;
  openingFiles.value = [...openingFiles.peek(), id];
  await runOrNotify<unknown>(
    () =>
      isPcWindow
        ? rpc.call('files.open', { id, name: file.name || undefined })
        : fetchAsked(id).then(() => saveStoredFile({ id, ...file })),
    'Could not open file',
  );
  openingFiles.value = openingFiles.peek().filter((other) => other !== id);
}

export async function showFileInFolder({ fileId: id, name }: Attachment): Promise<void> {
  await runOrNotify(
    () => rpc.call('files.open', { id, name: name || undefined, reveal: true }),
    'Could not show the file',
  );
}

function showsInPane({ mime, name }: Attachment): boolean {
  const kind = textKind(mime, name) ?? fileKind(mime, name);
  return isPcWindow ? ['image', 'video', 'pdf', 'html'].includes(kind) : kind !== 'file';
}
