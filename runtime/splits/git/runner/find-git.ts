import { statSync } from 'node:fs';
import { attempt } from '../../../../common/attempt.ts';
import { envValue, pathsOf } from '../../../../machine/files/platform.ts';
import { pathWithin } from '../../../../machine/files/real-path.ts';
import type { Environment } from '../../../outside/addresses.ts';

const isFileOnDisk = (path: string) => attempt(() => statSync(path).isFile()) === true;

/** The first git on the PATH. One inside the workspace is never taken: agents write there. */
export function findGit(
  env: Environment,
  workspace: string,
  platform = process.platform,
  isFile = isFileOnDisk,
): string | undefined {
  const { isAbsolute, join } = pathsOf(platform);
  const onWindows = platform === 'win32';
  return (envValue(env, 'PATH', platform) ?? '')
    .split(onWindows ? ';' : ':')
    .map((entry) => entry.trim().replace(/^"+|"+$/g, ''))
    .filter((folder) => isAbsolute(folder) && !pathWithin(workspace, folder))
    .map((folder) => join(folder, onWindows ? 'git.exe' : 'git'))
    .find(isFile);
}
