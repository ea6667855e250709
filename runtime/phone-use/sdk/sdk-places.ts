import { posix, win32 } from 'node:path';
import type { Outside } from '../../outside/outside.ts';

type Machine = Pick<Outside, 'env' | 'home'> & { platform?: NodeJS.Platform };

/** Where the Android SDK may be installed, the likeliest first. */
export function sdkFolders({ env, home, platform = process.platform }: Machine): string[] {
  const { join, isAbsolute } = platform === 'win32' ? win32 : posix;
  const usual: Partial<Record<NodeJS.Platform, string[]>> = {
    win32: env.LOCALAPPDATA ? [join(env.LOCALAPPDATA, 'Android', 'Sdk')] : [],
    darwin: [join(home, 'Library/Android/sdk')],
  };
  // A test's machine has only what the test put there.
  const shared = env.OSTREL_TEST_DATA ? [] : ['/opt/android-sdk', '/usr/lib/android-sdk'];
  const own = usual[platform] ?? [join(home, 'Android/Sdk'), join(home, 'Android/sdk'), ...shared];
  const folders = [env.ANDROID_SDK_ROOT ?? '', env.ANDROID_HOME ?? '', ...own];
  return [...new Set(folders.filter((folder) => isAbsolute(folder)))];
}

/** Where adb may be besides the usual places of programs. */
export function adbPlaces(machine: Machine): string[] {
  const { env, platform = process.platform } = machine;
  if (platform !== 'win32') return sdkFolders(machine).map((folder) => posix.join(folder, 'platform-tools/adb'));
  const winget = env.LOCALAPPDATA ? win32.join(env.LOCALAPPDATA, 'Microsoft', 'WinGet') : undefined;
  const packaged = 'Google.PlatformTools_Microsoft.Winget.Source_8wekyb3d8bbwe';
  return [
    ...sdkFolders(machine).map((folder) => win32.join(folder, 'platform-tools', 'adb.exe')),
    ...(winget ? [win32.join(winget, 'Links', 'adb.exe')] : []),
    ...(winget ? [win32.join(winget, 'Packages', packaged, 'platform-tools', 'adb.exe')] : []),
  ];
}
