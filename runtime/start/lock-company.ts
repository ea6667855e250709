import { setTimeout as delay } from 'node:timers/promises';
import { attempt } from '../../common/attempt.ts';
import { OstrelError } from '../../common/errors.ts';
import { runtimeLock } from '../../machine/companies/running-company.ts';
import { readRuntimeJson, runtimeJsonFile } from '../../machine/companies/runtime-json.ts';
import { holdFile } from '../../machine/files/hold-file.ts';
import { readFileSync } from '../../machine/files/open-file.ts';

/** Of two starts in the same instant, this lets one win. */
const waitMs = 300;
const againMs = 500;

/**
 * Holds the company for this process: a second runtime would take the first one's running turns for cut off, and do
 * their work again.
 */
export function lockCompany(dataDir: string): { close(): void } {
  const lock = holdFile(runtimeLock(dataDir), waitMs);
  if (lock) return lock;
  const other = holder(dataDir);
  const where = other ? `: process ${other.pid}, port ${other.port}` : '';
  throw new OstrelError('conflict', `This company is already running${where}.`);
}

/** For a runtime that has a window, where the person learns from `onHeld` why it waits. */
export async function waitForCompany(dataDir: string, onHeld: (pid?: number) => void): Promise<{ close(): void }> {
  let lock = holdFile(runtimeLock(dataDir), waitMs);
  if (!lock) onHeld(holder(dataDir)?.pid);
  while (!lock) {
    await delay(againMs);
    lock = holdFile(runtimeLock(dataDir));
  }
  return lock;
}

function holder(dataDir: string) {
  return attempt(() => readRuntimeJson(readFileSync(runtimeJsonFile(dataDir), 'utf8')));
}
