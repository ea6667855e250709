import { mkdirSync } from 'node:fs';
import { join, resolve } from 'node:path';

/** The absolute folders one company's runtime works in. */
export interface DataPaths {
  data: string;
  workspace: string;
  /** Shipped with the app; read-only. */
  resources: string;
  blobs: string;
  accounts: string;
  logs: string;
  temp: string;
}

type GivenFolders = Pick<DataPaths, 'data' | 'resources'> & Partial<Pick<DataPaths, 'workspace' | 'accounts' | 'temp'>>;

export function makeDataPaths(given: GivenFolders): DataPaths {
  const data = resolve(given.data);
  return {
    data,
    workspace: resolve(given.workspace ?? join(data, 'workspace')),
    resources: resolve(given.resources),
    blobs: join(data, 'blobs'),
    accounts: resolve(given.accounts ?? join(data, 'accounts')),
    logs: join(data, 'logs'),
    temp: resolve(given.temp ?? join(data, 'tmp')),
  };
}

export function ensureDataFolders(paths: DataPaths): DataPaths {
  const { data, workspace, blobs, accounts, logs, temp } = paths;
  for (const folder of [data, workspace, blobs, accounts, logs, temp, engineCwdDir(paths)]) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  }
  return paths;
}

export function databaseFile(paths: Pick<DataPaths, 'data'>): string {
  return join(paths.data, 'ostrel.db');
}

/** Where programs start that work for no agent. They obey files in their folder, and every agent may write to `temp`. */
export function engineCwdDir(paths: DataPaths): string {
  return join(paths.data, 'engine-cwd');
}

/** What such a program is started with, its rules among it. Not in `temp`: an agent could change them there. */
export function enginePromptsDir(paths: DataPaths): string {
  return join(paths.data, 'engine-prompts');
}

export function claudeTranscriptsDir(paths: DataPaths): string {
  return join(paths.data, 'engine-transcripts', 'claude');
}

/** Where model-account homes may lie: the folder shared by this PC's companies, then the company's own. */
export function accountsDirs(paths: DataPaths): string[] {
  return [paths.accounts, join(paths.data, 'accounts')];
}
