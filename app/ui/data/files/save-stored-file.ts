import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { sizeAgainstLimit } from '../../../../common/sizes.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { phoneHostPort } from '../../foundation/hosts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { inMemoryLimit } from './file-urls.ts';
import { readFileBlob } from './read-file.ts';
import { linkFileLimit, phoneSaveMax, sendToPhone } from './send-to-phone.ts';
import { overDeviceLink, storedFileUrl } from './stored-file-url.ts';

type SavedFile = Pick<StoredFile, 'id' | 'name' | 'mime' | 'size'>;

const cannotSaveText = "This file can't be saved here.";

/** Saves the file on the device that shows the page. */
export async function saveStoredFile(file: SavedFile, onProgress?: (share: number) => void): Promise<void> {
  if (isPcWindow) return saveToDownloads(file);
  if (overDeviceLink) return saveOverLink(file, onProgress);
  const shown = storedFileUrl(file.id);
  if (!shown) throw new Error(cannotSaveText);
  const address = `${shown}${shown.includes('?') ? '&' : '?'}download=1`;
  // Only a file too large for the page's memory leaves its address, with the ticket, in the list of downloads.
  if (file.size > inMemoryLimit) return follow(address, file.name);
  const reply = await fetch(address);
  if (reply.status === 404) throw new Error('This file is not here and its PC is not reachable right now.');
  if (!reply.ok) throw new Error(`The file could not be read (${reply.status}).`);
  saveBlob(await reply.blob(), file.name);
}

async function saveToDownloads({ id, name }: SavedFile): Promise<void> {
  const { path } = await rpc.call('files.save', { id, name });
  const reveal = () => rpc.call('files.openPath', { path, reveal: true, anywhere: true });
  const action = { label: 'Show in folder', run: () => runOrNotify(reveal, 'Could not show the file') };
  showToast({ title: 'Saved', body: path, action });
}

/** Empty for a file that can be saved. */
export function phoneSaveLimitText(size: number): string {
  const limit = phoneHostPort ? phoneSaveMax() : linkFileLimit;
  if (!overDeviceLink || size <= limit) return '';
  const way =
    size <= linkFileLimit
      ? 'Update the Tamsel app, or open it on your PC.'
      : 'Open it on your PC, or ask for a smaller copy.';
  return `This file is too large to save to the phone: ${sizeAgainstLimit(size, limit)}. ${way}`;
}

async function saveOverLink(file: SavedFile, onProgress?: (share: number) => void): Promise<void> {
  const tooLarge = phoneSaveLimitText(file.size);
  if (tooLarge) throw new Error(tooLarge);
  if (!phoneHostPort) saveBlob(await readFileBlob(file.id, linkFileLimit, onProgress), file.name);
  else if (!(await sendToPhone(file, onProgress))) throw new Error(cannotSaveText);
}

export function saveBlob(blob: Blob, name: string): void {
  // An object address has the page's origin, so it gets no type that could run.
  const address = URL.createObjectURL(blob.slice(0, blob.size, 'application/octet-stream'));
  follow(address, name);
  setTimeout(() => URL.revokeObjectURL(address), minuteMs);
}

function follow(href: string, download: string): void {
  Object.assign(document.createElement('a'), { href, download, rel: 'noopener' }).click();
}
