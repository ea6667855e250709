import { isUtf8 } from 'node:buffer';
import { stat } from 'node:fs/promises';
import type { PathRead } from '../../../common/records/path.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { GivenFile } from '../../storage/given-file.ts';
import { fileStamp } from './file-stamp.ts';
import { nearPaths } from './near-paths.ts';
import { isMissing, pathError } from './path-error.ts';

const maxTextBytes = 2 * mebibyte;

/** `since` is the stamp that the caller last saw; the empty one says that it saw no file. */
export async function readPathHere(paths: DataPaths, path: string, since?: string): Promise<PathRead> {
  const given = new GivenFile(paths, path);
  const noFile = { path, size: 0, stamp: '' };
  try {
    const stats = await stat(path);
    if (stats.isDirectory()) return { ...noFile, state: 'folder' };
    const file = { path, size: stats.size, stamp: fileStamp(stats) };
    if (since === file.stamp) return { ...file, state: 'same' };
    if (!stats.isFile() || given.isHeld) return { ...file, state: 'binary' };
    if (stats.size > maxTextBytes) return { ...file, state: 'large' };
    const bytes = await given.read(maxTextBytes);
    if (bytes.includes(0) || !isUtf8(bytes)) return { ...file, state: 'binary' };
    return { ...file, state: 'text', text: bytes.toString() };
  } catch (error) {
    if (!isMissing(error)) throw pathError(error, 'reading', path);
    return since === '' ? { ...noFile, state: 'same' } : { ...noFile, state: 'missing', near: await nearPaths(path) };
  }
}
