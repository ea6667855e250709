import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readReleaseInfo } from '../release-info.ts';

/** Missing where there is no broker to set up: only a package for Windows brings one. */
export function brokerScript(platform: NodeJS.Platform, appDir: string): string | undefined {
  const script = join(appDir, 'resources', 'desktop-broker', 'install.ps1');
  return platform === 'win32' && readReleaseInfo(appDir) && existsSync(script) ? script : undefined;
}
