import { accessSync, constants, rmSync, writeFileSync } from 'node:fs';
import { systemErrorCode } from '../../common/errors.ts';
import type { DiskProblem } from '../../common/records/repair-state.ts';

/** SQLite makes files of this size beside the data file when it opens it. */
const leastRoom = 64 * 1024;

const byCode: Record<string, DiskProblem> = {
  ENOSPC: 'disk_full',
  EDQUOT: 'disk_full',
  SQLITE_FULL: 'disk_full',
  EROFS: 'disk_read_only',
  EIO: 'disk_failed',
  EACCES: 'no_rights',
  EPERM: 'no_rights',
  SQLITE_BUSY: 'data_locked',
  SQLITE_LOCKED: 'data_locked',
};

/** For where there is no page to say more. */
export const diskProblemTexts: Record<DiskProblem, string> = {
  disk_full: 'The disk is full. Make some room, then start Tamsel again.',
  disk_read_only: 'The disk is read-only. Make it writable, then start Tamsel again.',
  disk_failed: 'The disk reports errors. Check it, then start Tamsel again.',
  no_rights: 'Your user account may not read and change the data. Give it the right, then start Tamsel again.',
  data_locked: 'Another program has the data open. Close it, then start Tamsel again.',
  workspace_missing: 'Your agents’ folder is missing. Connect its disk or choose it, then start Tamsel again.',
};

/**
 * What the disk had to do with a failure to open or change the company's data. SQLite has "disk I/O error" for a full disk
 * too, and "unable to open" for a missing right, so the disk itself is asked.
 */
export function diskProblemBehind(failure: unknown, dataFile: string): DiskProblem | undefined {
  const code = systemErrorCode(failure) ?? '';
  const [said = ''] = /^(?:ENOSPC|EDQUOT|SQLITE_(?:FULL|BUSY|LOCKED))/.exec(code) ?? [];
  // Opened and closed, the file would lose the locks that this process has on it.
  const tried = () =>
    problemOf(() => accessSync(dataFile, constants.R_OK | constants.W_OK)) ?? diskProblemNow(dataFile);
  return byCode[said] ?? tried() ?? (/^SQLITE_IOERR(?!_NOMEM)/.test(code) ? 'disk_failed' : undefined);
}

/** What keeps the data file's folder from taking what a start writes there. */
export function diskProblemNow(dataFile: string): DiskProblem | undefined {
  // A start that is killed here leaves it to the next one, which removes all of such a name.
  const path = `${dataFile}.${process.pid}.tmp`;
  return problemOf(() => {
    // A leftover of this name could be a link that leads elsewhere.
    rmSync(path, { force: true });
    try {
      writeFileSync(path, Buffer.alloc(leastRoom), { flag: 'wx', mode: 0o600 });
    } finally {
      rmSync(path, { force: true });
    }
  });
}

function problemOf(step: () => void): DiskProblem | undefined {
  try {
    step();
    return undefined;
  } catch (error) {
    return byCode[systemErrorCode(error) ?? ''];
  }
}
