import { uploadLimits } from '../../../../common/methods/files.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { lastChars } from '../../../../common/text/cut-text.ts';
import { hostStatusValue, nativePost } from '../../foundation/link/native/native-port.ts';
import { base64Of } from './base64.ts';
import { inMemoryLimit } from './file-urls.ts';
import { readFilePieces } from './read-file.ts';

export const linkFileLimit = uploadLimits.totalBytes;
const bytesPerMessage = 512 * 1024;

let lastTransfer: Promise<unknown> = Promise.resolve();

/** The largest file that the Android app takes. */
export function phoneSaveMax(): number {
  const reported = hostStatusValue('saveMax');
  return typeof reported === 'number' && reported > 0 ? Math.min(reported, linkFileLimit) : inMemoryLimit;
}

/** True when the whole file has reached the Android app. Its messages name no transfer, so one runs at a time. */
export function sendToPhone(file: Pick<StoredFile, 'id' | 'name' | 'mime'>, onProgress?: (share: number) => void) {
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
