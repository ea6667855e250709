import { createHash } from 'node:crypto';
import { closeSync, fstatSync, lstatSync, read, statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { promisify } from 'node:util';
import { clamp } from '../../../common/clamp.ts';
import { OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { hashThreads } from '../../../machine/files/hash-threads.ts';
import { appendFile, createReadStream, openSync, readFileSync } from '../../../machine/files/open-file.ts';

/** Up to a mebibyte of a file as base64, with the size of the whole. */
export interface FilePiece {
  data: string;
  size: number;
}

/** The same before it is put into text. */
export interface FileBytes {
  data: Buffer;
  size: number;
}

const readAt = promisify(read);

/** To read a small file takes less time than to wait for it. */
export const smallBytes = 64 * 1024;

export async function sha256OfFile(path: string): Promise<string> {
  const { size } = statSync(path);
  if (size <= smallBytes) return sha256Hex(readFileSync(path));
  const sha = size > mebibyte ? await hashThreads.sha256(path) : undefined;
  if (sha) return sha;
  const hash = createHash('sha256');
  for await (const piece of createReadStream(path, { highWaterMark: mebibyte })) hash.update(piece);
  return hash.digest('hex');
}

export async function readChunk(path: string, offset: number): Promise<FilePiece | undefined> {
  const bytes = await readBytes(path, offset);
  return bytes && inText(bytes);
}

/** Nothing unless the path is a regular file: a link is not followed. */
export async function readBytes(path: string, offset: number): Promise<FileBytes | undefined> {
  const status = lstatSync(path, { throwIfNoEntry: false });
  if (!status?.isFile()) return undefined;
  if (status.size <= smallBytes) return bytesFrom(readFileSync(path), offset);
  const file = openSync(path, 'r');
  try {
    const { size } = fstatSync(file);
    const piece = Buffer.allocUnsafe(clamp(size - offset, 0, mebibyte));
    // Of the steps, only this one takes longer than to wait for a thread.
    const { bytesRead } = await readAt(file, piece, 0, piece.length, offset);
    return { data: piece.subarray(0, bytesRead), size };
  } finally {
    closeSync(file);
  }
}

export function bytesFrom(whole: Buffer, offset: number): FileBytes {
  return { data: whole.subarray(offset, offset + mebibyte), size: whole.length };
}

export function inText({ data, size }: FileBytes): FilePiece {
  return { data: data.toString('base64'), size };
}

export async function appendPiece(path: string, offset: number, bytes: Uint8Array): Promise<void> {
  const size = (await stat(path).catch(() => undefined))?.size ?? 0;
  if (size !== offset) {
    throw new OstrelError('conflict', `This file piece does not follow the last one (${size} bytes so far).`);
  }
  await appendFile(path, bytes, { mode: 0o600 });
}
