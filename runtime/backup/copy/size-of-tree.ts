import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { eachInTree } from './each-in-tree.ts';

/** Of its files; links do not count. */
export async function sizeOfTree(folder: string): Promise<{ files: number; bytes: number }> {
  const sum = { files: 0, bytes: 0 };
  await eachInTree(folder, async ({ path, kind }) => {
    if (!kind.isFile()) return;
    const { size } = await lstat(join(folder, path));
    sum.files++;
    sum.bytes += size;
  });
  return sum;
}
