import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPassingFailure, RpcError } from '../../foundation/link/rpc-error.ts';
import { bytesOfBase64 } from './base64.ts';

/** How long a read goes on trying without getting a byte. */
const retryWindowMs = 2 * minuteMs;
const pieceRead = mebibyte;

export class FileTooLarge extends Error {
  override readonly name = 'FileTooLarge';

  constructor(
    readonly size: number,
    readonly limit: number,
  ) {
    super('This file is too large to show here.');
  }
}

type OnProgress = (share: number) => void;

/** Reads from the start, and outlasts a short loss of the link. `onPiece` ends the read by giving false. */
export async function readFilePieces(
  id: string,
  limit: number,
  onPiece: (bytes: Uint8Array<ArrayBuffer>, file: { size: number; mime: string }) => unknown,
  onProgress?: OnProgress,
): Promise<void> {
  for (let offset = 0; ; ) {
    const piece = await readPiece(id, offset);
    if (piece.size > limit) throw new FileTooLarge(piece.size, limit);
    const bytes = bytesOfBase64(piece.data);
    offset += bytes.length;
    if (bytes.length === 0 && offset < piece.size) throw new Error('The file ended early.');
    if ((await onPiece(bytes, piece)) === false) return;
    onProgress?.(piece.size > 0 ? Math.min(1, offset / piece.size) : 1);
    if (offset >= piece.size) return;
  }
}

/** A small file comes in one answer, a larger one in pieces, so that it does not hold up the link. */
export async function readFileBlob(id: string, limit: number, onProgress?: OnProgress): Promise<Blob> {
  try {
    const { dataBase64, mime } = await rpc.call('files.read', { id, maxBytes: Math.min(limit, pieceRead) });
    return new Blob([bytesOfBase64(dataBase64)], { type: mime });
  } catch (error) {
    const size = error instanceof RpcError && error.data.details?.size;
    if (typeof size !== 'number') throw error;
    if (size > limit) throw new FileTooLarge(size, limit);
  }
  const parts: Blob[] = [];
  await readFilePieces(id, limit, (bytes, { mime }) => parts.push(new Blob([bytes], { type: mime })), onProgress);
  return new Blob(parts, { type: parts[0]?.type });
}

async function readPiece(id: string, offset: number) {
  const giveUpAt = Date.now() + retryWindowMs;
  for (let failures = 1; ; failures++) {
    try {
      return await rpc.call('files.piece', { id, offset });
    } catch (error) {
      if (!isPassingFailure(error) || Date.now() >= giveUpAt) throw error;
      await new Promise((resolve) => setTimeout(resolve, backoffDelay(failures, backoffTable.link)));
    }
  }
}
