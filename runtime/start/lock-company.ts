import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { OstrelError } from '../../common/errors.ts';
import { readRuntimeJson, runtimeJsonFile } from '../../machine/companies/runtime-json.ts';
import { holdFile } from '../../machine/files/hold-file.ts';

/** Of two starts in the same instant, this lets one win. */
const waitMs = 300;

/**
 * Holds the company for this process: a second runtime would take the first one's running turns for cut off, and do
 * their work again.
 */
export function lockCompany(dataDir: string): { close(): void } {
  const lock = holdFile(join(dataDir, 'runtime.lock'), waitMs);
  if (lock) return lock;
  const other = attempt(() => readRuntimeJson(readFileSync(runtimeJsonFile(dataDir), 'utf8')));
  const where = other ? `: process ${other.pid}, port ${other.port}` : '';
  throw new OstrelError('conflict', `This company is already running${where}.`);
}
