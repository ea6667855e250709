import { chmodSync, realpathSync, statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { PathWritten } from '../../../common/records/path.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { GivenFile } from '../../storage/given-file.ts';
import { fileStamp } from './file-stamp.ts';
import { pathError } from './path-error.ts';

/** Synchronous, so that no other write of this process comes between the look at `base` and the write. */
export function writePathHere(paths: DataPaths, path: string, text: string, base?: string): PathWritten {
  const before = attempt(() => statSync(path));
  if (before?.isDirectory()) throw new OstrelError('conflict', 'This path is a folder.');
  if (before && !before.isFile()) throw new OstrelError('conflict', 'This path is not a regular file.');
  const checked = new GivenFile(paths, path).checkedPath();
  if (base !== undefined && base !== (before ? fileStamp(before) : '')) {
    throw new OstrelError('conflict', 'This file changed on disk.');
  }
  try {
    const target = before ? realpathSync(checked) : checked;
    // The watcher is not told: to the data folder's owners this is an edit from outside.
    writeFileAtomic(target, text);
    if (before && process.platform !== 'win32') chmodSync(target, before.mode & 0o7777);
    const after = statSync(target);
    return { path, size: after.size, stamp: fileStamp(after) };
  } catch (error) {
    throw pathError(error, 'writing', path);
  }
}
