import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { mebibyte } from '../../../../common/sizes.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { tempFolder } from '../../../../tests/support/temp-folder.ts';
import { bytesFrom } from '../../../media/store/file-pieces.ts';
import { pullFile } from './pull-file.ts';
import { type Holder, readPieces } from './read-pieces.ts';

const whole = Buffer.alloc(5 * mebibyte + 7, 'Words that differ from place to place. ');
for (let at = 0; at < whole.length; at += 1000) whole.writeUInt32LE(at, Math.min(at, whole.length - 4));

/** Gives the bytes, and notes from where on it was asked. */
function holder(name: string, get: (offset: number) => unknown = (offset) => bytesFrom(whole, offset)) {
  const asked: number[] = [];
  const pc: Holder = {
    name,
    most: whole.length,
    async get(offset) {
      asked.push(offset);
      return get(offset);
    },
  };
  return Object.assign(pc, { asked });
}

const wanted = { sha: sha256Hex(whole), size: whole.length };

test('a pull that was cut goes on where it stood, also from another PC', async () => {
  const part = join(tempFolder(), 'part');
  const cut = holder('cut', (offset) => {
    if (offset >= 3 * mebibyte) throw new Error('the link dropped');
    return bytesFrom(whole, offset);
  });
  await expect(pullFile(part, wanted, [cut])).rejects.toThrow('No way worked (cut)');
  const other = holder('other');
  await pullFile(part, wanted, [other]);
  expect([other.asked[0], readFileSync(part).equals(whole)]).toEqual([3 * mebibyte, true]);
});

test.each<[string, (offset: number) => unknown]>([
  ['gives other bytes', (offset) => bytesFrom(Buffer.alloc(whole.length), offset)],
  ['has a longer file', (offset) => bytesFrom(Buffer.concat([whole, whole]), offset)],
  ['never comes to an end', () => ({ data: '', size: whole.length })],
  ['gives more at once than was agreed', () => ({ data: whole.toString('base64'), size: whole.length })],
  ['talks nonsense', () => ({ data: 7, size: '7' })],
])('a PC that %s is passed over, and leaves nothing', async (_, get) => {
  const part = join(tempFolder(), 'part');
  await expect(pullFile(part, wanted, [holder('odd', get)])).rejects.toThrow('No way worked (odd)');
  expect(existsSync(part)).toBe(false);
  await pullFile(part, wanted, [holder('odd', get), holder('sound')]);
  expect(readFileSync(part).equals(whole)).toBe(true);
});

test('no more is taken than was agreed, nor than the PC itself has said', async () => {
  const part = join(tempFolder(), 'part');
  const long = { ...holder('long'), most: 12 };
  await expect(pullFile(part, { sha: wanted.sha }, [long])).rejects.toThrow('No way worked (long)');
  expect([long.asked, existsSync(part)]).toEqual([[0], false]);
  const taken = readPieces({ get: async () => ({ data: Buffer.alloc(mebibyte), size: 12 }), most: 12 });
  await expect(taken.next()).rejects.toThrow('another file');
});

test('smaller pieces than ours, and what a crash has spoilt, do no harm', async () => {
  const part = join(tempFolder(), 'part');
  writeFileSync(part, Buffer.alloc(mebibyte, 'x'));
  const small = holder('small', (offset) => bytesFrom(whole.subarray(0, offset + 300_000), offset));
  const get = async (offset: number) => ({ ...((await small.get(offset)) as object), size: whole.length });
  await pullFile(part, wanted, [{ name: 'small', most: whole.length, get }]);
  expect(readFileSync(part).equals(whole)).toBe(true);
});
