import type { BigIntStats } from 'node:fs';
import { type FileHandle, stat } from 'node:fs/promises';
import { OstrelError } from '../../../common/errors.ts';
import { open } from '../../../machine/files/open-file.ts';
import { checkFileSize, pieceBytes } from './file-answers.ts';

/** This PC's end of a copy. */
export interface LocalFile {
  handle: FileHandle;
  /** How much of it is here. */
  held: number;
  /** The other end has it all, or this one has. Throws when it is not what was copied. */
  finish(): Promise<void>;
  /** `keep`: the copy goes on another time. */
  close(keep: boolean): Promise<void>;
}

const changedText = 'The PC source file changed during the copy.';

/** A file on its way to the phone. */
export async function openSource(path: string): Promise<LocalFile> {
  const handle = await open(path, 'r');
  try {
    const before = await handle.stat({ bigint: true });
    const held = checkFileSize(Number(before.size));
    const print = ({ ino, size, mtimeNs }: BigIntStats) => [ino, size, mtimeNs].join();
    return {
      handle,
      held,
      async finish() {
        // Many programs save by putting another file in its place.
        const now = await stat(path, { bigint: true }).catch(() => undefined);
        if (!now || print(now) !== print(before)) throw new OstrelError('conflict', changedText);
      },
      close: () => handle.close(),
    };
  } catch (error) {
    await handle.close().catch(() => {});
    throw error;
  }
}

/** A whole piece. */
export async function readPieceAt(
  file: FileHandle,
  at: number,
  length: number,
  endText = changedText,
): Promise<Buffer> {
  const piece = Buffer.alloc(length);
  for (let done = 0; done < length; ) {
    const { bytesRead } = await file.read(piece, done, length - done, at + done);
    if (bytesRead === 0) throw new OstrelError('conflict', endText);
    done += bytesRead;
  }
  return piece;
}

export async function writePieceAt(file: FileHandle, at: number, piece: Buffer): Promise<void> {
  for (let done = 0; done < piece.length; ) {
    const { bytesWritten } = await file.write(piece, done, piece.length - done, at + done);
    if (bytesWritten === 0) throw new OstrelError('conflict', 'Could not write the partial file.');
    done += bytesWritten;
  }
}

export function pieceAt(position: number, size: number): number {
  return Math.min(pieceBytes, size - position);
}
