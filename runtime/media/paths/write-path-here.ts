import { chmodSync, realpathSync, statSync } from 'node:fs';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { PathWritten } from '../../../common/records/path.ts';
import { refuseHeldFile } from '../../../machine/files/held-files.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeBytesAtomic } from '../../../machine/files/write-file-atomic.ts';
import { editedBytes } from '../../tools/files/text-encoding.ts';
import { fileStamp } from './file-stamp.ts';
import { pathError } from './path-error.ts';
import { maxTextBytes } from './read-path-here.ts';

/** Synchronous, so that no other write of this process comes between the look at `base` and the write. */
export function writePathHere(path: string, text: string, base?: string): PathWritten {
  const before = attempt(() => statSync(path));
  if (before?.isDirectory()) throw new OstrelError('conflict', 'This path is a folder.');
  if (before && !before.isFile()) throw new OstrelError('conflict', 'This path is not a regular file.');
  refuseHeldFile(path);
  if (base !== undefined && base !== (before ? fileStamp(before) : '')) {
    throw new OstrelError('conflict', 'This file changed on disk.');
  }
  const old = before && before.size <= maxTextBytes ? attempt(() => readFileSync(path)) : undefined;
  const bytes = editedBytes(old, text);
  try {
    const target = before ? realpathSync(path) : path;
    // The watcher is not told: to the data folder's owners this is an edit from outside.
    writeBytesAtomic(target, bytes);
    if (before && process.platform !== 'win32') chmodSync(target, before.mode & 0o7777);
    const after = statSync(target);
    return { path, size: after.size, stamp: fileStamp(after) };
  } catch (error) {
    throw pathError(error, 'writing', path);
  }
}
