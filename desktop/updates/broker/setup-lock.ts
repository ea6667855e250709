import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { processAlive } from '../../../machine/processes/process-alive.ts';

const usualFile = join(tmpdir(), 'tamsel-broker-setup.lock');

/** Lets one company's process at a time ask the person. Gives what releases it, or nothing while another one holds it. */
export function takeSetupLock(file = usualFile): (() => void) | undefined {
  const take = () => attempt(() => writeFileSync(file, String(process.pid), { flag: 'wx' }) ?? true);
  if (!take()) {
    if (processAlive(Number(attempt(() => readFileSync(file, 'utf8'))))) return undefined;
    attempt(() => rmSync(file, { force: true }));
    if (!take()) return undefined;
  }
  return () => void attempt(() => rmSync(file, { force: true }));
}
