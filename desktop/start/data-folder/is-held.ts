import { lstatSync, readlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import { attempt } from '../../../common/attempt.ts';
import { runningCompany, runtimeLock } from '../../../machine/companies/running-company.ts';
import { isLocked } from '../../../machine/files/hold-file.ts';
import { processAlive } from '../../../machine/processes/process-alive.ts';
import { instanceLock, marks } from '../launch/single-instance.ts';

/** Whether any process runs the company in this folder, with a window or without. */
export function isHeld(dataDir: string): boolean {
  const locks = [instanceLock(dataDir), runtimeLock(dataDir)];
  return locks.some(isLocked) || isMarked(marks(dataDir).holder) || runningCompany(dataDir) !== undefined;
}

/** An app on another PC that shares the folder cannot be asked, so it counts as running. */
function isMarked(mark: string): boolean {
  if (!attempt(() => lstatSync(mark))?.isSymbolicLink()) return false;
  const [, host, pid] = /^(.+)-(\d+)$/.exec(readlinkSync(mark)) ?? [];
  return !pid || host !== hostname() || processAlive(Number(pid));
}
