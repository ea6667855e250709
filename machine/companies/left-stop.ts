import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { asNumber, asObject } from '../../common/json.ts';
import { readJsonFile } from '../files/read-json-file.ts';
import { writeFileAtomic } from '../files/write-file-atomic.ts';
import { holdsCompany, listCompanies } from './companies.ts';

/**
 * The person's emergency stop is for the whole PC. A company that sleeps finds it here when a reminder, another device or the
 * next sign-in starts it.
 */
const leftStop = (folder: string) => join(folder, 'work-stopped.json');

export function leaveStop(folder: string, { dataDir: by }: Pick<AppFacts, 'dataDir'>, at = Date.now()): void {
  if (holdsCompany({ folder })) writeFileAtomic(leftStop(folder), `${JSON.stringify({ by, at })}\n`);
}

/** When the person pressed it, if one was left. */
export function leftStopAt(folder: string): number | undefined {
  return asNumber(asObject(readJsonFile(leftStop(folder))).at);
}

/** Once the stop is the company's own. */
export function dropLeftStop(folder: string): void {
  rmSync(leftStop(folder), { force: true });
}

/** With Resume, whoever slept all the while never hears of it. */
export function dropLeftStops(app: Pick<AppFacts, 'companies' | 'dataDir'>): void {
  for (const { folder } of listCompanies(app))
    if (asObject(readJsonFile(leftStop(folder))).by === app.dataDir) dropLeftStop(folder);
}
