import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import type { Shell } from '../../platform/shell.ts';
import { readReleaseInfo } from '../../updates/release-info.ts';
import type { Run } from '../start-app.ts';
import { copyKeychainKey, type KeyCopy } from './copy-keychain-key.ts';

const appName = 'Tamsel';
const formerName = 'Orvanta';
const maxChars = 128;

/** The system asks for a password before it gives a key away, so only where the person has just opened the app. */
export async function findKeyName({ start: { appDir }, given, place, packaged }: Run) {
  if (process.platform !== 'darwin' || !packaged) return undefined;
  const app = { appDir, executable: process.execPath, team: readReleaseInfo(appDir)?.appleTeam };
  const byPerson = !given.background && !given.launcher;
  return recordedKeyName(place.dataDir, byPerson ? () => copyKeychainKey(app) : undefined);
}

export async function tellKeyDenied({ services }: Shell): Promise<void> {
  await services.dialogs.ask({
    title: 'Tamsel needs Keychain access',
    message: 'Tamsel could not read its existing storage key.',
    detail:
      'Your data and original key were not changed. Open Tamsel again. When macOS asks for Keychain access, enter your Mac password and click Allow. Use the official Tamsel download. Do not delete anything from Keychain.',
    buttons: ['Quit Tamsel'],
    cancel: 0,
  });
}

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
