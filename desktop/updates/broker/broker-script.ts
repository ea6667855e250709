import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readReleaseInfo } from '../release-info.ts';

/** Missing where there is no broker to set up: only a package for Windows brings the program beside the script. */
export function brokerScript(platform: NodeJS.Platform, appDir: string): string | undefined {
  const folder = join(appDir, 'resources', 'broker');
  const isThere = ['install.ps1', 'TamselDesktopBroker.exe'].every((name) => existsSync(join(folder, name)));
  return platform === 'win32' && readReleaseInfo(appDir) && isThere ? join(folder, 'install.ps1') : undefined;
}
