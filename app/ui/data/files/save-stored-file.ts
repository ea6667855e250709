import { asObject, asText, tryParseJson } from '../../../../common/json.ts';
import { uploadLimits } from '../../../../common/methods/files.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { sizeAgainstLimit } from '../../../../common/sizes.ts';
import { lastChars } from '../../../../common/text/cut-text.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import { phoneHostPort } from '../../foundation/hosts.ts';
import { hostStatusValue, nativePost } from '../../foundation/link/native/native-port.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { base64Of } from './base64.ts';
import { inMemoryLimit } from './file-urls.ts';
import { readFileBlob, readFilePieces } from './read-file.ts';
import { overDeviceLink, storedFileUrl } from './stored-file-url.ts';

const linkFileLimit = uploadLimits.totalBytes;
const bytesPerMessage = 512 * 1024;

let lastTransfer: Promise<unknown> = Promise.resolve();

type SavedFile = Pick<StoredFile, 'id' | 'name' | 'mime' | 'size'>;

export const fileAwayText = 'This file is not here and its PC is not reachable right now.';
const cannotSaveText = "This file can't be saved here.";

/** Saves the file on the device that shows the page. */
export async function saveStoredFile(file: SavedFile, onProgress?: (share: number) => void): Promise<void> {
  if (isPcWindow) return saveToDownloads(file);
  if (overDeviceLink) return saveOverLink(file, onProgress);
  const shown = storedFileUrl(file.id);
  if (!shown) throw new Error(cannotSaveText);
  const address = `${shown}${shown.includes('?') ? '&' : '?'}download=1`;
  const isLarge = file.size > inMemoryLimit;
  // A download that is refused ends in the browser's list, without the reason.
  const reply = await fetch(address, isLarge ? { headers: { Range: 'bytes=0-0' }, cache: 'no-store' } : {});
  if (!reply.ok) throw new Error(await refusalIn(reply));
  // Only a file too large for the page's memory leaves its address, with the ticket, in the list of downloads.
  if (isLarge) follow(address, file.name);
  else saveBlob(await reply.blob(), file.name);
}

async function refusalIn(reply: Response): Promise<string> {
  if (reply.status === 404) return fileAwayText;
  const { message } = asObject(asObject(tryParseJson(await reply.text())).error);
  return asText(message) || `The file could not be read (${reply.status}).`;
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

/** In a browser or a PC's window. A phone's app takes only what is stored: `saveStoredFile`. */
export function saveBlob(blob: Blob, name: string): void {
  // An object address has the page's origin, so it gets no type that could run.
  const address = URL.createObjectURL(blob.slice(0, blob.size, 'application/octet-stream'));
  follow(address, name);
  setTimeout(() => URL.revokeObjectURL(address), minuteMs);
}

function follow(href: string, download: string): void {
  Object.assign(document.createElement('a'), { href, download, rel: 'noopener' }).click();
}

/** The largest file that the Android app takes. */
function phoneSaveMax(): number {
  const reported = hostStatusValue('saveMax');
  return typeof reported === 'number' && reported > 0 ? Math.min(reported, linkFileLimit) : inMemoryLimit;
}

/** True when the whole file has reached the Android app. Its messages name no transfer, so one runs at a time. */
function sendToPhone(file: Pick<StoredFile, 'id' | 'name' | 'mime'>, onProgress?: (share: number) => void) {
  const head = { t: 'download', name: downloadName(file.name), mime: file.mime || 'application/octet-stream' };
  let [seq, sent, whole] = [0, 0, false];

  async function post(bytes: Uint8Array<ArrayBuffer>, { size }: { size: number }): Promise<boolean> {
    for (let at = 0; at === 0 || at < bytes.length; at += bytesPerMessage) {
      const piece = new Blob([bytes.subarray(at, at + bytesPerMessage)]);
      sent += piece.size;
      if (!nativePost({ ...head, data: await base64Of(piece), seq: seq++, last: sent >= size })) return false;
    }
    whole = sent >= size;
    return true;
  }

  const transfer = lastTransfer.then(() => readFilePieces(file.id, phoneSaveMax(), post, onProgress));
  lastTransfer = transfer.catch(() => {});
  return transfer.then(() => whole);
}

function downloadName(name: string): string {
  const lastPart = name.split(/[\\/]/).at(-1) ?? '';
  return lastChars(lastPart.replace(/[\p{Cc}<>:"|?*]/gu, '').trim(), 120) || 'download';
}
