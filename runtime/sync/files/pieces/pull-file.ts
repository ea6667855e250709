import { createHash, type Hash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, open, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { tryWays } from '../../../../common/try-ways.ts';
import { type Holder, readPieces } from './read-pieces.ts';

interface Wanted {
  sha: string;
  size?: number;
  maxBytes?: number;
}

/**
 * Brings a file into `part` from the first PC that gives it whole. What a cut has left there is gone on with, so it belongs
 * to this content alone.
 */
export async function pullFile(part: string, wanted: Wanted, holders: readonly Holder[]): Promise<void> {
  await mkdir(dirname(part), { recursive: true, mode: 0o700 });
  const pull = async (holder: Holder) => {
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

/** Says whether the whole is what was wanted. */
async function takePieces(part: string, begun: number, { sha, ...expected }: Wanted, holder: Holder): Promise<boolean> {
  const hash = begun > 0 ? await hashOf(part) : createHash('sha256');
  const pieces = readPieces(holder, { ...expected, from: begun });
  // Before the file is made: a PC that doesn't have it leaves nothing behind.
  let piece = await pieces.next();
  const file = await open(part, 'a', 0o600);
  try {
    for (; !piece.done; piece = await pieces.next()) {
      hash.update(piece.value);
      await file.writeFile(piece.value);
    }
  } finally {
    await file.close();
  }
  return hash.digest('hex') === sha;
}

/** The same into memory, for what is small. */
export async function pullBytes(wanted: Wanted, holders: readonly Holder[]): Promise<Buffer> {
  const pull = async (holder: Holder) => {
    const pieces: Buffer[] = [];
    for await (const bytes of readPieces(holder, wanted)) pieces.push(bytes);
    const whole = Buffer.concat(pieces);
    if (createHash('sha256').update(whole).digest('hex') !== wanted.sha) throw new Error('other bytes arrived');
    return whole;
  };
  return (await tryWays(holders.map((holder) => ({ name: holder.name, run: () => pull(holder) })))).value;
}

async function hashOf(path: string): Promise<Hash> {
  const hash = createHash('sha256');
  for await (const piece of createReadStream(path)) hash.update(piece);
  return hash;
}

async function sizeOf(path: string): Promise<number> {
  return (await stat(path).catch(() => undefined))?.size ?? 0;
}
