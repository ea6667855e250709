import { setTimeout as sleep } from 'node:timers/promises';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { open } from '../../../../machine/files/open-file.ts';

const tailBytes = 65_536;
const tries = 5;

/** A file's size, and the SHA-256 of its end. */
export interface Measure {
  bytes: number;
  tail: string;
}

/** Nothing for a file that cannot be read; "moving" for one that changed meanwhile. */
async function measureTail(path: string): Promise<Measure | 'moving' | undefined> {
  const file = await open(path).catch(() => undefined);
  if (!file) return undefined;
  try {
    const { size } = await file.stat();
    const end = Buffer.alloc(Math.min(size, tailBytes));
    const { bytesRead } = await file.read(end, 0, end.length, size - end.length);
    const moved = bytesRead < end.length || (await file.stat()).size !== size;
    return moved ? 'moving' : { bytes: size, tail: sha256Hex(end) };
  } catch {
    return undefined;
  } finally {
    await file.close();
  }
}

/** With a settle time, two measures that far apart must agree: a CLI goes on writing a little after its turn. */
export async function measureSettled(path: string, settleMs?: number): Promise<Measure | undefined> {
  let last: Measure | undefined;
  for (let nth = 1; nth <= tries; nth++) {
    const measure = await measureTail(path);
    if (!measure) return undefined;
    if (measure !== 'moving' && (!settleMs || (measure.bytes === last?.bytes && measure.tail === last.tail))) {
      return measure;
    }
    last = measure === 'moving' ? undefined : measure;
    if (nth < tries) await sleep(settleMs || 25 * nth);
  }
  return undefined;
}
