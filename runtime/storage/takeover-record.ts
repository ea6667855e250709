import { join } from 'node:path';
import { isPlainObject } from '../../common/json.ts';
import type { OldProfileNote } from '../../common/records/old-profile-note.ts';
import { readJsonFile } from '../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../machine/files/write-file-atomic.ts';
import type { DataPaths } from './data-paths.ts';

export interface CopyCounts {
  copied: number;
  skipped: number;
  failed: number;
}

export interface OldAgent {
  name: string;
  role?: string;
  archived?: boolean;
  /** The name of its folder under `agents/`, and what that holds. */
  folder?: string;
  system?: boolean;
  human?: boolean;
  skills?: number;
}

/** Labels, by what became of each secret. */
export type SecretOutcomes = Record<'taken' | 'unreadable' | 'existing' | 'failed', string[]>;

/** What was taken over from a set-aside folder, and how far the person was asked about the rest. */
export interface TakeoverRecord {
  version: 1;
  source: string;
  reason: string;
  schema?: number;
  at: number;
  database: 'missing' | 'unreadable' | 'read';
  problem?: string;
  /** `keyed` counts the notes of old agents, spaces and chats, which stay where they are. */
  memory: CopyCounts & { keyed: Record<string, number> };
  skills: CopyCounts & { names: string[] };
  theme: boolean;
  settings: string[];
  secrets: SecretOutcomes;
  /** Labels of the secrets that the vault has not had its say on. Every start tries them again. */
  secretsDue?: string[];
  agents: OldAgent[];
  chats: { count: number; messages: number; cut: number };
  tasks: number;
  left: string[];
  workspaceInside: boolean;

  consentTaskId?: string;
  answer?: 'yes' | 'no' | 'restore';
  recoverTaskId?: string;
  restoreTaskId?: string;
  restoreAsked?: number;
  restoreSettled?: boolean;
}

export const oldDataPath = (paths: DataPaths, name: string) => join(paths.data, 'old-data', name);
export const reportPath = (paths: DataPaths) => oldDataPath(paths, 'REPORT.md');
const recordPath = (paths: DataPaths) => oldDataPath(paths, 'takeover.json');

export function newTakeover({ path, reason, schema }: OldProfileNote, at: number): TakeoverRecord {
  return {
    version: 1,
    source: path,
    reason,
    schema,
    at,
    database: 'missing',
    memory: { copied: 0, skipped: 0, failed: 0, keyed: {} },
    skills: { copied: 0, skipped: 0, failed: 0, names: [] },
    theme: false,
    settings: [],
    secrets: { taken: [], unreadable: [], existing: [], failed: [] },
    agents: [],
    chats: { count: 0, messages: 0, cut: 0 },
    tasks: 0,
    left: [],
    workspaceInside: false,
  };
}

export function readTakeover(paths: DataPaths): TakeoverRecord | undefined {
  const record = readJsonFile(recordPath(paths));
  return isTakeoverRecord(record) ? record : undefined;
}

export function writeTakeover(paths: DataPaths, record: TakeoverRecord): void {
  writeFileAtomic(recordPath(paths), `${JSON.stringify(record, null, 2)}\n`);
}

/** Onto the record as it is stored now: an answer may have come in while the caller waited. */
export function changeTakeover(paths: DataPaths, change: Partial<TakeoverRecord>): void {
  const record = readTakeover(paths);
  if (record) writeTakeover(paths, { ...record, ...change });
}

function isTakeoverRecord(value: unknown): value is TakeoverRecord {
  return isPlainObject(value) && value.version === 1 && typeof value.source === 'string';
}
