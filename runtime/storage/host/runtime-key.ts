import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { systemErrorCode } from '../../../common/errors.ts';
import { randomSymbols } from '../../../common/ids.ts';
import { readFileSync, writeFileSync } from '../../../machine/files/open-file.ts';

const keyBytes = 32;
/** Keeps every version from making a new key here, with which no secret would open. The oldest know no other sign. */
const appMark = 'Local State';

/**
 * The headless host's storage key, made at the first start. Every stored secret hangs on it, so a file that
 * cannot be read fails the start, and a malformed one is set aside rather than written over.
 */
export function loadRuntimeKey(dataDir: string): Buffer {
  const file = runtimeKeyFile(dataDir);
  const stored = readKey(file);
  if (stored?.length === keyBytes) return stored;
  if (existsSync(join(dataDir, appMark)) || existsSync(sealedKeyFile(dataDir))) {
    throw new Error(
      'This company opens in the Tamsel app alone: the app keeps its key in the keyring of this system. Start the app to open it.',
    );
  }
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  if (stored) renameSync(file, `${file}.malformed-${randomSymbols()}`);
  const key = randomBytes(keyBytes);
  writeFileSync(file, key.toString('base64'), { mode: 0o600, flag: 'wx', flush: true });
  return key;
}

/** Nothing when there is none, or a malformed one. */
export function readRuntimeKey(dataDir: string): Buffer | undefined {
  const key = readKey(runtimeKeyFile(dataDir));
  return key?.length === keyBytes ? key : undefined;
}

function readKey(file: string): Buffer | undefined {
  try {
    return Buffer.from(readFileSync(file, 'utf8').trim(), 'base64');
  } catch (error) {
    if (systemErrorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

export function runtimeKeyFile(dataDir: string): string {
  return join(dataDir, 'runtime.key');
}

export function markAsAppsOwn(dataDir: string): void {
  writeFileSync(join(dataDir, appMark), '', { flag: 'a', mode: 0o600 });
}

/** The key once the desktop app has taken it in: only the system's keyring opens it. */
export function sealedKeyFile(dataDir: string): string {
  return join(dataDir, 'runtime.key.sealed');
}
