import { existsSync } from 'node:fs';
import { join } from 'node:path';

/** Missing where there is no broker to set up: only a package for Windows brings one. */
export function brokerScript(platform: NodeJS.Platform, appDir: string, packaged: boolean): string | undefined {
  const script = join(appDir, 'resources', 'desktop-broker', 'install.ps1');
  return platform === 'win32' && packaged && existsSync(script) ? script : undefined;
}
