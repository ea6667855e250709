import { isPlainObject } from '../../../common/json.ts';
import type { UpgradeStage } from '../../storage/data-file/upgrade-error.ts';

/** What pins the next start of a version to the repair screen. */
export interface BootProblem {
  code: 'crash_loop' | 'device_key_unavailable' | UpgradeStage;
  version: string;
  detail?: string;
  at: number;
  /** Of a crash loop: the starts that failed. */
  attempts?: number;
  dataSchema?: number;
  appSchema?: number;
  /** The data still lies in the folder of the app's former name. */
  legacyFolder?: true;
}

/** The content of `boot.json`. */
export interface BootRecord {
  version: string;
  /** Starts of this version in a row that did not end cleanly. */
  attempts: number;
  phase: 'starting' | 'up' | 'stable' | 'repair' | 'stopped';
  at: number;
  lastError?: string;
  repair?: BootProblem;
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
