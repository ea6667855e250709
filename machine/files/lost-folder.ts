import { lstatSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { systemErrorCode } from '../../common/errors.ts';

/** Somebody has taken all out of it; it was removed or has another name; or its disk isn't connected. */
export type FolderLoss = 'emptied' | 'removed' | 'disconnected';

/** The top folder of the disk that a folder lies on. */
export function diskOf(folder: string): string | undefined {
  return attempt(() => {
    let top = realpathSync(folder);
    while (!isTopOfDisk(top)) top = dirname(top);
    return top;
  });
}

/**
 * What became of a folder that was in use; nothing while something is in it. Where a disk is connected, an empty folder stays
 * when it is not.
 */
export function lossOf({ folder, disk }: { folder: string; disk?: string }): FolderLoss | undefined {
  let isThere = true;
  try {
    if (readdirSync(folder).length > 0) return undefined;
  } catch (error) {
    if (!['ENOENT', 'ENOTDIR'].includes(systemErrorCode(error) ?? '')) return undefined;
    isThere = false;
  }
  const leadsNowhere = !isThere && attempt(() => lstatSync(folder).isSymbolicLink());
  if (leadsNowhere || !disk || !attempt(() => isTopOfDisk(disk))) return 'disconnected';
  return isThere ? 'emptied' : 'removed';
}

function isTopOfDisk(folder: string): boolean {
  const { dev } = statSync(folder);
  const above = dirname(folder);
  return above === folder || statSync(above).dev !== dev;
}
