import { accessSync, constants, existsSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { readJsonFile } from '../../../machine/files/read-json-file.ts';
import { failedMark, previousApp } from './mac-zip-updater.ts';

/** The .app that a program inside it belongs to. */
export function bundleOf(executable: string): string | undefined {
  return /^(.+?\.app)\/Contents\//.exec(executable)?.[1];
}

export function readFailedVersion(cacheDir: string): string | undefined {
  return attempt(() => readFileSync(failedMark(cacheDir), 'utf8').trim());
}

/** Why the app cannot replace itself here. */
export function macZipBlocker(
  bundle: string | undefined,
  version: string,
  failedVersion: string | undefined,
  isWritable = canWrite,
): string | undefined {
  if (!bundle) return 'not an app bundle';
  if (bundle.includes('/AppTranslocation/')) return 'translocated';
  if (bundle.startsWith('/Volumes/')) return 'on a mounted volume';
  if (!isWritable(dirname(bundle)) || !isWritable(bundle)) return 'folder not writable';
  return failedVersion === version ? 'failed before for this version' : undefined;
}

const canWrite = (path: string) => attempt(() => accessSync(path, constants.W_OK) ?? true) ?? false;

export interface Settling {
  bundle: string | undefined;
  version: string;
  dataDir: string;
  cacheDir: string;
  trash(path: string): Promise<void>;
  log(text: string): void;
}

/** Once the new version has started well, the old one goes. */
export async function settleMacUpdate({ bundle, version, dataDir, cacheDir, trash, log }: Settling): Promise<void> {
  const boot = asObject(attempt(() => readJsonFile(join(dataDir, 'boot.json'))));
  if (!bundle || boot.phase !== 'stable' || boot.version !== version) return;
  const failed = readFailedVersion(cacheDir);
  if (failed !== undefined && failed !== version) rmSync(failedMark(cacheDir), { force: true });
  const previous = previousApp(bundle);
  if (!existsSync(previous)) return;
  try {
    await trash(previous);
    log('mac update settled: moved .ostrel-previous to the trash');
  } catch (error) {
    log(`mac update not settled: ${errorText(error)}`);
  }
}
