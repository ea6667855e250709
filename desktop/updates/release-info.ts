import { join } from 'node:path';
import { asObject, trimmed } from '../../common/json.ts';
import { readJsonFile } from '../../machine/files/read-json-file.ts';

/** What a package says of itself. Where the app runs from its sources there is none. */
export interface ReleaseInfo {
  /** How it is installed. */
  kind: string;
  /** The address of the project's releases. Missing where the package is not to be updated. */
  feed?: string;
  /** The maker's team at Apple, which signs the app for macOS. */
  appleTeam?: string;
}

export const releaseInfoFile = 'release.json';

export function readReleaseInfo(appDir: string): ReleaseInfo | undefined {
  const { kind, feed, appleTeam } = asObject(readJsonFile(join(appDir, releaseInfoFile)));
  if (typeof kind !== 'string') return undefined;
  return { kind, feed: trimmed(feed) || undefined, appleTeam: trimmed(appleTeam) || undefined };
}
