import type { CompanyBackup } from './company-backup.ts';

/** What keeps a data file from being read or written that is not damaged, as far as anybody knows. */
export type DiskProblem =
  'disk_full' | 'disk_read_only' | 'disk_failed' | 'no_rights' | 'data_locked' | 'workspace_missing';

/** Why a company does not come up normally. */
export type RepairCode =
  | DiskProblem
  | 'crash_loop'
  | 'migration_failed'
  | 'data_unreadable'
  | 'schema_newer'
  | 'backup_failed'
  | 'device_key_unavailable'
  | 'keyring_unavailable'
  | 'keyring_locked';

/** In bytes. */
export interface DiskRoom {
  needed: number;
  free: number;
}

export interface RepairProblem {
  code: RepairCode;
  /** The app's version that did not start. */
  version: string;
  /** The failure's own words. */
  detail?: string;
  at: number;
  /** Of a crash loop: the starts that failed. */
  attempts?: number;
  dataSchema?: number;
  appSchema?: number;
  /** Of a disk that is too full for the copy before an update. */
  room?: DiskRoom;
  /** The data still lies in the folder of the app's former name. */
  legacyFolder?: true;
  /** This PC's key is gone for good, and the company can open with a new one. */
  keyLost?: true;
}

/** A copy of the data file that was made before an upgrade. */
export interface DataCopy {
  id: string;
  /** The version that made the copy and then upgraded. */
  appVersion: string;
  schema: number;
  bytes: number;
  createdAt: number;
  /** Stands for that date among the copies, when the clock had been ahead before. */
  order?: number;
  /** When the upgrade that followed was finished. */
  migratedAt?: number;
  /** Made while an earlier upgrade was unfinished: its data may be half-way between two versions. */
  partial?: true;
}

export interface RepairState {
  /** The runtime runs in repair mode; the fields that can be missing are there only then. */
  active: boolean;
  /** `versionsThatCanRead` are those that can still read data that this one cannot. */
  problem?: RepairProblem & { versionsThatCanRead: string[] };
  dataFolder?: string;
  legacyDataFolder?: string;
  canStartFresh?: boolean;
  canExportData?: boolean;
  /** A release has an installer for this PC. */
  platformAsset?: boolean;
  /** The company starts again by itself in a few minutes. */
  triesAgain?: true;
  /** The last restore, which the start after it could not apply. */
  failedRestore?: { at: number; error: string };
  /** Copies of the data file alone, the newest first. */
  backups: DataCopy[];
  /** Whole ones, the newest first. */
  companyBackups: CompanyBackup[];
  /** The newest schema that this app can open. */
  appSchema: number;
}

export interface ReleaseList {
  versions: { version: string; prerelease: boolean; downloadable: boolean }[];
  /** There is another page. */
  more: boolean;
}

const diskProblems: Record<DiskProblem, true> = {
  disk_full: true,
  disk_read_only: true,
  disk_failed: true,
  no_rights: true,
  data_locked: true,
  workspace_missing: true,
};

/** It may pass while nobody looks, so it never stands for longer than one start. */
export function isDiskProblem(problem: { code: string }): boolean {
  return Object.hasOwn(diskProblems, problem.code);
}

/** The data opens as it is once the problem has passed. Whatever took its place would lose what is in it. */
export function isDataWell(problem: Pick<RepairProblem, 'code'>): boolean {
  const { code } = problem;
  if (isKeyringProblem(problem) || code === 'device_key_unavailable') return true;
  return isDiskProblem(problem) && code !== 'disk_failed';
}

/** The system's key store is shut, so the data cannot be opened whatever its state. */
export function isKeyringProblem(problem: Pick<RepairProblem, 'code'> | undefined): boolean {
  return problem?.code === 'keyring_unavailable' || problem?.code === 'keyring_locked';
}
