import { join } from 'node:path';
import { isPlainObject, tryParseJson } from '../../common/json.ts';
import { writeFileAtomic } from './text-files/write-file-atomic.ts';

/** How other programs on this computer find the running company. A dead `pid` marks a stale file. */
export interface LaunchRecord {
  port: number;
  token: string;
  pid: number;
}

export function runtimeJsonFile(dataDir: string): string {
  return join(dataDir, 'runtime.json');
}

export function writeRuntimeJson(dataDir: string, port: number, token: string): void {
  const record = { port, token, pid: process.pid, at: new Date().toISOString() };
  try {
    writeFileAtomic(runtimeJsonFile(dataDir), JSON.stringify(record));
  } catch {
    // Only scripts miss it; the runtime runs without.
  }
}

export function readRuntimeJson(text: string): LaunchRecord | undefined {
  const record = tryParseJson(text);
  if (!isPlainObject(record)) return undefined;
  const { port, token, pid } = record;
  if (!isInteger(port) || port < 1 || port > 65535 || !isInteger(pid)) return undefined;
  return typeof token === 'string' && /^[\x21-\x7e]{1,512}$/.test(token) ? { port, token, pid } : undefined;
}

function isInteger(value: unknown): value is number {
  return Number.isInteger(value);
}
