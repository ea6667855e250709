import { execFile } from 'node:child_process';
import { lstatSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { promisify } from 'node:util';
import { attempt } from '../../../../common/attempt.ts';
import { throwUnavailable } from '../../../../common/errors.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import {
  speechModelDir,
  speechModelPartPath,
  speechModelUnpackDir,
} from '../../../../machine/files/speech-model-places.ts';
import type { Environment } from '../../../outside/addresses.ts';
import type { InstallOptions } from './install-options.ts';
import type { InstallableModel } from './installed-model.ts';

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true });

/** On Windows another tar on the path, such as Git's, reads a drive letter as a host name. */
function tarProgram(platform: NodeJS.Platform, env: Environment): string {
  return platform === 'win32' ? win32.join(env.SystemRoot || 'C:\\Windows', 'System32', 'tar.exe') : 'tar';
}

/** Makes the archive's `topFolder` the model's folder. The part file stays when a second try may succeed with it. */
export async function unpackModel(model: InstallableModel, topFolder: string, options: InstallOptions): Promise<void> {
  const { dataDir, outside, signal } = options;
  const part = speechModelPartPath(dataDir, model);
  const unpackDir = speechModelUnpackDir(dataDir, model);
  const [unpacked, folder] = [join(unpackDir, topFolder), speechModelDir(dataDir, model)];
  let missing: string | undefined;
  try {
    await removeFolder(unpackDir);
    await mkdir(unpackDir);
    await promisify(execFile)(tarProgram(process.platform, outside.env), ['-xjf', part, '-C', unpackDir], {
      env: outside.env,
      timeout: 15 * minuteMs,
      maxBuffer: mebibyte,
      windowsHide: true,
      signal,
    });
    missing = model.files.find((file) => !holdsFile(unpacked, file));
    if (!missing) {
      await removeFolder(folder);
      await rename(unpacked, folder);
    }
  } catch {
    throwUnavailable(`${model.label} could not be unpacked on this PC.`);
  } finally {
    await removeFolder(unpackDir).catch(() => {});
  }
  await rm(part, { force: true });
  if (missing) throwUnavailable(`The download of ${model.label} is missing ${missing}.`);
}

/** A link does not count: it could lead anywhere on this PC. */
function holdsFile(folder: string, name: string): boolean {
  const file = attempt(() => lstatSync(join(folder, name)));
  return !!file?.isFile() && file.size > 0 && lstatSync(folder).isDirectory();
}
