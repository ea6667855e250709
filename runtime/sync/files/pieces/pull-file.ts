import { mkdirSync } from 'node:fs';
import { type FileHandle, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { mebibyte } from '../../../../common/sizes.ts';
import { NoWay, tryWays } from '../../../../common/try-ways.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { inFolder } from '../../../../machine/files/in-folder.ts';
import { open, writeFileSync } from '../../../../machine/files/open-file.ts';
import { sha256OfFile } from '../../../media/store/file-pieces.ts';
import { AnotherFile, type Holder, readPieces, TooLong } from './read-pieces.ts';

/** Comes in one piece, and is on the disk sooner than another step could begin. */
const smallBytes = mebibyte;

interface Wanted {
  sha: string;
  size?: number;
}

/**
 * Brings a file into `part` from the first PC that gives it whole. What a cut has left there is gone on with, so it belongs
 * to this content alone.
 */
export async function pullFile(part: string, wanted: Wanted, holders: readonly Holder[]): Promise<void> {
  const folder = { path: dirname(part), mode: 0o700 };
  const pull = async (holder: Holder) => {
    if (wanted.size !== undefined && wanted.size <= smallBytes) {
      const bytes = await bytesFrom(holder, wanted);
      inFolder(folder, () => writeFileSync(part, bytes, { mode: 0o600 }));
      return;
    }
    mkdirSync(folder.path, { recursive: true, mode: folder.mode });
    let begun = await sizeOf(part);
    if (wanted.size !== undefined && begun > wanted.size) {
      await rm(part);
      begun = 0;
    }
    if (await takePieces(part, begun, wanted, holder)) return;
    await rm(part, { force: true });
    // What was there before may have been wrong.
    if (begun > 0 && (await takePieces(part, 0, wanted, holder))) return;
    await rm(part, { force: true });
    throw new Error('other bytes arrived');
  };
  await tryWays(holders.map((holder) => ({ name: holder.name, run: () => pull(holder) })));
}

/** Why a pull has failed, if a PC had the file and it was too long. */
export function tooLongIn(error: unknown): TooLong | undefined {
  const misses = error instanceof NoWay ? error.misses : [];
  return misses.map((miss) => miss.error).find((cause) => cause instanceof TooLong);
}

/** Says whether the whole is what was wanted. */
async function takePieces(part: string, begun: number, { sha, ...expected }: Wanted, holder: Holder): Promise<boolean> {
  const pieces = readPieces(holder, { ...expected, from: begun });
  // Before the file is made: a PC that doesn't have it leaves nothing behind.
  let piece = await pieces.next();
  const file = await open(part, 'a', 0o600);
  try {
    for (; !piece.done; piece = await pieces.next()) {
      await append(file, piece.value);
    }
  } catch (error) {
    if (error instanceof AnotherFile) return false;
    throw error;
  } finally {
    await file.close();
  }
  return (await sha256OfFile(part)) === sha;
}

/** The same into memory, for what is small. */
export async function pullBytes(wanted: Wanted, holders: readonly Holder[]): Promise<Buffer> {
  const ways = holders.map((holder) => ({ name: holder.name, run: () => bytesFrom(holder, wanted) }));
  return (await tryWays(ways)).value;
}

async function bytesFrom(holder: Holder, { sha, ...expected }: Wanted): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for await (const bytes of readPieces(holder, expected)) pieces.push(bytes);
  const whole = Buffer.concat(pieces);
  if (sha256Hex(whole) !== sha) throw new Error('other bytes arrived');
  return whole;
}

/** `writeFile` would cut it up, and wait for each part. */
async function append(file: FileHandle, bytes: Buffer): Promise<void> {
  for (let at = 0; at < bytes.length; ) at += (await file.write(bytes, at)).bytesWritten;
}

async function sizeOf(path: string): Promise<number> {
  return (await stat(path).catch(() => undefined))?.size ?? 0;
}
