import { stat } from 'node:fs/promises';
import type { PathRead } from '../../../common/records/path.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { isHeldFile } from '../../../machine/files/held-files.ts';
import { readFile } from '../../../machine/files/open-file.ts';
import { editableText } from '../../tools/files/text-encoding.ts';
import { fileStamp } from './file-stamp.ts';
import { nearPaths } from './near-paths.ts';
import { isMissing, pathError } from './path-error.ts';

export const maxTextBytes = 2 * mebibyte;

/** `since` is the stamp that the caller last saw; the empty one says that it saw no file. */
export async function readPathHere(path: string, since?: string): Promise<PathRead> {
  const noFile = { path, size: 0, stamp: '' };
  try {
    const stats = await stat(path);
    if (stats.isDirectory()) return { ...noFile, state: 'folder' };
    const file = { path, size: stats.size, stamp: fileStamp(stats) };
    if (since === file.stamp) return { ...file, state: 'same' };
    if (!stats.isFile() || isHeldFile(path)) return { ...file, state: 'binary' };
    if (stats.size > maxTextBytes) return { ...file, state: 'large' };
    const text = editableText(await readFile(path));
    return text === undefined ? { ...file, state: 'binary' } : { ...file, state: 'text', text };
  } catch (error) {
    if (!isMissing(error)) throw pathError(error, 'reading', path);
    return since === '' ? { ...noFile, state: 'same' } : { ...noFile, state: 'missing', near: await nearPaths(path) };
  }
}
