import { isPlainObject } from '../../../common/json.ts';
import type { RepairProblem } from '../../../common/records/repair-state.ts';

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

export function isBootRecord(value: unknown): value is BootRecord {
  return (
    isPlainObject(value) &&
    typeof value.version === 'string' &&
    typeof value.attempts === 'number' &&
    typeof value.phase === 'string'
  );
}
