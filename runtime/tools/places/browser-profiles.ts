import { envValue, pathsOf } from '../../../machine/files/platform.ts';
import type { Environment } from '../../outside/addresses.ts';

interface BrowserProfile {
  dir: string;
  browser: string;
}

export function browserProfileDirs(platform: NodeJS.Platform, home: string, env: Environment): BrowserProfile[] {
  const { join } = pathsOf(platform);
  const base = (variable: string, inHome: string) => envValue(env, variable, platform) || join(home, inHome);
  const under = (folder: string, browsers: Record<string, string>) =>
    Object.entries(browsers).map(([browser, dir]) => ({ browser, dir: join(folder, dir) }));
  if (platform === 'win32') {
    return [
      ...under(base('LOCALAPPDATA', 'AppData/Local'), {
        Chrome: 'Google/Chrome/User Data',
        Edge: 'Microsoft/Edge/User Data',
        Brave: 'BraveSoftware/Brave-Browser/User Data',
        Chromium: 'Chromium/User Data',
        Vivaldi: 'Vivaldi/User Data',
      }),
      ...under(base('APPDATA', 'AppData/Roaming'), { Opera: 'Opera Software', Firefox: 'Mozilla/Firefox' }),
    ];
  }
  const Brave = 'BraveSoftware/Brave-Browser';
  if (platform === 'darwin') {
    const browsers = {
      Chrome: 'Google/Chrome',
      Edge: 'Microsoft Edge',
      Brave,
      Chromium: 'Chromium',
      Firefox: 'Firefox',
    };
    return [
      ...under(join(home, 'Library/Application Support'), browsers),
      ...under(home, { Safari: 'Library/Safari' }),
    ];
  }
  const browsers = { Chrome: 'google-chrome', Edge: 'microsoft-edge', Brave, Chromium: 'chromium' };
  return [...under(base('XDG_CONFIG_HOME', '.config'), browsers), ...under(home, { Firefox: '.mozilla' })];
}
