import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { appendFile, lstat, stat } from 'node:fs/promises';
import { OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { withWindowReader } from '../../../machine/files/read-window.ts';

/** Up to a mebibyte of a file as base64, with the size of the whole. */
export interface FilePiece {
  data: string;
  size: number;
}

export async function sha256OfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  for await (const piece of createReadStream(path)) hash.update(piece);
  return hash.digest('hex');
}

/** Nothing unless the path is a regular file: a link is not followed. */
export async function readChunk(path: string, offset: number): Promise<FilePiece | undefined> {
  if (!(await lstat(path).catch(() => undefined))?.isFile()) return undefined;
  return withWindowReader(path, async ({ size, read }) => ({
    data: (await read(offset, mebibyte)).toString('base64'),
    size,
  }));
}

export async function appendPiece(path: string, offset: number, bytes: Uint8Array): Promise<void> {
  const size = (await stat(path).catch(() => undefined))?.size ?? 0;
  if (size !== offset) {
    throw new OstrelError('conflict', `This file piece does not follow the last one (${size} bytes so far).`);
  }
  await appendFile(path, bytes, { mode: 0o600 });
}
