import { realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { AppToken } from '../../common/app-token.ts';
import { attempt } from '../../common/attempt.ts';
import { isPlainObject, tryParseJson } from '../../common/json.ts';
import { readFileSync } from '../files/open-file.ts';
import { samePath } from '../files/path-keys.ts';
import { writeFileAtomic } from '../files/write-file-atomic.ts';

/** How other programs on this computer find the running company. The file outlives it. */
export interface LaunchRecord {
  port: number;
  token: string;
  pid: number;
  /** Whoever copies the folder copies this file too, and the copy does not run. */
  folder?: string;
}

export function runtimeJsonFile(dataDir: string): string {
  return join(dataDir, 'runtime.json');
}

export function writeRuntimeJson(dataDir: string, port: number, token: AppToken): void {
  try {
    const folder = realpathSync(dataDir);
    const record = { port, token, pid: process.pid, at: new Date().toISOString(), folder };
    writeFileAtomic(runtimeJsonFile(dataDir), JSON.stringify(record));
  } catch {
    // Only scripts miss it; the runtime runs without.
  }
}

export function readRuntimeJson(text: string): LaunchRecord | undefined {
  const record = tryParseJson(text);
  if (!isPlainObject(record)) return undefined;
  const { port, token, pid, folder } = record;
  if (!isInteger(port) || port < 1 || port > 65535 || !isInteger(pid)) return undefined;
  if (typeof token !== 'string' || !/^[\x21-\x7e]{1,512}$/.test(token)) return undefined;
  return { port, token, pid, ...(typeof folder === 'string' && { folder }) };
}

/**
 * Nothing when the process that wrote it has ended. Another program may have its number by now: whether the company runs,
 * `runningCompany` says.
 */
export function launchOf(dataDir: string): LaunchRecord | undefined {
  const launch = readRuntimeJson(attempt(() => readFileSync(runtimeJsonFile(dataDir), 'utf8')) ?? '');
  if (!launch || !attempt(() => process.kill(launch.pid, 0))) return undefined;
  const isCopy = launch.folder !== undefined && !samePath(launch.folder, attempt(() => realpathSync(dataDir)) ?? '');
  return isCopy ? undefined : launch;
}

function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}
