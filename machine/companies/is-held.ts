import { lstatSync, readlinkSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { isLocked } from '../files/hold-file.ts';
import { processAlive } from '../processes/process-alive.ts';
import { runningCompany, runtimeLock } from './running-company.ts';

/** Whether any process runs the company in this folder, with a window or without. */
export function isHeld(dataDir: string): boolean {
  const locks = [instanceLock(dataDir), runtimeLock(dataDir)];
  return locks.some(isLocked) || isMarked(marks(dataDir).holder) || runningCompany(dataDir) !== undefined;
}

/** The app holds it as long as it has the company, with or without a runtime. */
export function instanceLock(dataDir: string): string {
  return join(dataDir, 'lockfile');
}

/** Links that lead nowhere, as a browser leaves them in its profile: who holds the folder, and where to reach it. */
export function marks(dataDir: string): { holder: string; socket: string } {
  return { holder: join(dataDir, 'SingletonLock'), socket: join(dataDir, 'SingletonSocket') };
}

/** An app on another PC that shares the folder cannot be asked, so it counts as running. */
function isMarked(mark: string): boolean {
  if (!attempt(() => lstatSync(mark))?.isSymbolicLink()) return false;
  const [, host, pid] = /^(.+)-(\d+)$/.exec(readlinkSync(mark)) ?? [];
  return !pid || host !== hostname() || processAlive(Number(pid));
}
