import { join } from 'node:path';
import { isPlainObject } from '../../common/json.ts';
import type { RepairProblem } from '../../common/records/repair-state.ts';
import { readJsonFile } from '../files/read-json-file.ts';

/** The content of `boot.json`. */
export interface BootRecord {
  version: string;
  /** Starts of this version in a row that did not end cleanly. */
  attempts: number;
  phase: 'starting' | 'up' | 'stable' | 'repair' | 'stopped';
  at: number;
  lastError?: string;
  repair?: RepairProblem;
}

export const bootFileName = 'boot.json';

function isBootRecord(value: unknown): value is BootRecord {
  return (
    isPlainObject(value) &&
    typeof value.version === 'string' &&
    typeof value.attempts === 'number' &&
    typeof value.phase === 'string'
  );
}

/** Nothing of a company that has never begun in the app. */
export function readBootRecord(dataDir: string): BootRecord | undefined {
  const record = readJsonFile(join(dataDir, bootFileName));
  return isBootRecord(record) ? record : undefined;
}
