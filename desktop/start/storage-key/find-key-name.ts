import type { Shell } from '../../platform/shell.ts';
import { readReleaseInfo } from '../../updates/release-info.ts';
import type { Run } from '../start-app.ts';
import { copyKeychainKey } from './copy-keychain-key.ts';
import { recordedKeyName } from './recorded-key-name.ts';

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
