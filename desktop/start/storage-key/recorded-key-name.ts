import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import type { KeyCopy } from './copy-keychain-key.ts';

const appName = 'Tamsel';
const formerName = 'Orvanta';
const maxChars = 128;

/**
 * The name under which macOS keeps this company's storage key, where that is not the app's own. `copy` brings the key of
 * the former name over; only a person's own start has it, since the system asks for the password.
 */
export async function recordedKeyName(
  dataDir: string,
  copy?: () => Promise<KeyCopy>,
): Promise<string | { denied: true } | undefined> {
  const file = join(dataDir, 'keyring-name');
  const read = readTextFile(file, { maxBytes: 4 * maxChars + 2 });
  const name = read.kind === 'ok' ? read.text.trim() : '';
  if (!name || name === appName || name.length > maxChars || /[\r\n]/.test(name)) return undefined;
  const copied = name === formerName ? await copy?.() : undefined;
  if (copied === 'denied') return { denied: true };
  return copied === 'copied' && attempt(() => rmSync(file) ?? true) ? undefined : name;
}
