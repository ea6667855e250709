import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { isLocked } from '../files/hold-file.ts';
import { type LaunchRecord, launchOf } from './runtime-json.ts';

/** Each runtime holds it as long as it has the company. */
export function runtimeLock(dataDir: string): string {
  return join(dataDir, 'runtime.lock');
}

/**
 * Nothing when the company does not run. Where nobody can look, it counts as running, and so does that of an old version,
 * which has no lock.
 */
export function runningCompany(dataDir: string): LaunchRecord | undefined {
  const launch = launchOf(dataDir);
  const lock = runtimeLock(dataDir);
  return launch && (!existsSync(lock) || attempt(() => isLocked(lock)) !== false) ? launch : undefined;
}
