import { accessSync, constants, existsSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { fsErrorData } from '../../common/error-data.ts';
import { errorText, systemErrorCode } from '../../common/errors.ts';
import { pcTroubleBehind, pcTroubleText } from '../../common/pc-trouble.ts';
import { type DiskProblem, isDiskProblem } from '../../common/records/repair-state.ts';

/** SQLite makes files of this size beside the data file when it opens it. */
const leastRoom = 64 * 1024;

/** Why a company does not start, for where there is no page to say more. */
export function notStartedText(failure: unknown, dataFile: string): string {
  const problem = diskProblemBehind(failure, dataFile);
  if (problem) return diskProblemText(problem, dataFile);
  return fsErrorData(failure)?.message ?? (errorText(failure) || 'Unknown error.');
}

export function diskProblemText(problem: DiskProblem, dataFile: string): string {
  return `${pcTroubleText(problem, 'start Tamsel again')} The data lies in ${dirname(dataFile)}.`;
}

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
  return troubleOf({ code: said }) ?? tried() ?? (/^SQLITE_IOERR(?!_NOMEM)/.test(code) ? 'disk_failed' : undefined);
}

/** What keeps the data file's folder from taking what a start writes there. */
export function diskProblemNow(dataFile: string): DiskProblem | undefined {
  const folder = dirname(dataFile);
  if (!existsSync(folder)) return problemOf(() => accessSync(nearestFolder(folder), constants.W_OK));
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
    return troubleOf(error);
  }
}

function troubleOf(failure: unknown): DiskProblem | undefined {
  const trouble = pcTroubleBehind(failure);
  return trouble && isDiskProblem({ code: trouble }) ? (trouble as DiskProblem) : undefined;
}

/** In which a missing folder would be made. */
function nearestFolder(missing: string): string {
  const parent = dirname(missing);
  return existsSync(parent) || parent === missing ? parent : nearestFolder(parent);
}
