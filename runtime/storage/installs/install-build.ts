import { statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { readTextFile } from '../../../machine/files/read-text-file.ts';
import {
  type InstalledBy,
  type InstallNeeds,
  type InstallRecord,
  recordInstall,
  removeInstall,
} from './install-record.ts';

const releaseFiles = ['latest.yml', 'latest-linux.yml'];

/** Hands an installer to the desktop app, which ends the runtime and runs it. */
export async function installBuild(
  services: InstallNeeds,
  installer: string,
  by?: InstalledBy,
): Promise<InstallRecord> {
  const { host } = services;
  if (!host.install) {
    const message = 'This Tamsel runs without its app window, so it cannot install a build on this PC.';
    throw new OstrelError('unavailable', message);
  }
  if (process.platform === 'darwin') {
    throw new OstrelError('unavailable', 'On macOS a build installs from its .dmg, not from here.');
  }
  if (!isAbsolute(installer) || !isFile(installer)) throw new OstrelError('not_found', `No installer at ${installer}.`);

  const record = recordInstall(services, { to: versionOf(installer), installer, by });
  try {
    await host.install(installer);
  } catch (error) {
    removeInstall(services);
    throw error;
  }
  return record;
}

function isFile(path: string): boolean {
  return attempt(() => statSync(path).isFile()) ?? false;
}

/** Reads the version from the release file beside the installer, unless that file describes another installer. */
function versionOf(installer: string): string | undefined {
  for (const name of releaseFiles) {
    const read = readTextFile(join(dirname(installer), name), { maxBytes: mebibyte });
    const text = read.kind === 'ok' ? read.text : '';
    const version = topLevelValue(text, 'version');
    if (version && topLevelValue(text, 'path') === basename(installer)) return version;
  }
  return undefined;
}

function topLevelValue(text: string, key: string): string | undefined {
  const line = text.split('\n').find((each) => each.startsWith(`${key}:`));
  return line
    ?.slice(key.length + 1)
    .trim()
    .replace(/^(["'])(.*)\1$/, '$2');
}
