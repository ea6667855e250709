import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { AppFacts } from '../../common/desktop/host-adapter.ts';
import { asObject } from '../../common/json.ts';
import { readJsonFile } from '../files/read-json-file.ts';
import { writeFileAtomic } from '../files/write-file-atomic.ts';
import { listCompanies } from './companies.ts';

/**
 * The person's emergency stop is for the whole PC. A company that sleeps finds it here when a reminder, another device or the
 * next sign-in starts it.
 */
const leftStop = (folder: string) => join(folder, 'work-stopped.json');

export function leaveStop(folder: string, { dataDir: by }: Pick<AppFacts, 'dataDir'>): void {
  // The place of the first company may be empty.
  if (existsSync(join(folder, 'ostrel.db'))) writeFileAtomic(leftStop(folder), `${JSON.stringify({ by })}\n`);
}

/** Whether one was left. From then on the stop is the company's own. */
export function takeLeftStop(folder: string): boolean {
  const isLeft = asObject(readJsonFile(leftStop(folder))).by !== undefined;
  if (isLeft) rmSync(leftStop(folder), { force: true });
  return isLeft;
}

/** With Resume, whoever slept all the while never hears of it. */
export function dropLeftStops(app: Pick<AppFacts, 'companies' | 'dataDir'>): void {
  for (const { folder } of listCompanies(app))
    if (asObject(readJsonFile(leftStop(folder))).by === app.dataDir) rmSync(leftStop(folder), { force: true });
}
