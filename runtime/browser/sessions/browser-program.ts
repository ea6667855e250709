import { existsSync } from 'node:fs';
import { win32 } from 'node:path';
import { throwUnavailable } from '../../../common/errors.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';

/** This PC, as far as the choice of a browser depends on it. */
export interface BrowserHost {
  platform: NodeJS.Platform;
  env: Environment;
  exists(path: string): boolean;
}

export interface BrowserProgram {
  name: string;
  path: string;
}

interface Browser {
  name: string;
  windows?: string[];
  mac?: string;
  linux: string[];
}

/** In the order of preference. On Linux, Chromium is what the app's own window needs, so it is often all there is. */
const browsers: Browser[] = [
  {
    name: 'Google Chrome',
    windows: ['Google', 'Chrome', 'Application', 'chrome.exe'],
    mac: '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    linux: ['/opt/google/chrome/chrome', '/usr/bin/google-chrome', '/usr/bin/google-chrome-stable'],
  },
  {
    name: 'Microsoft Edge',
    windows: ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
    mac: '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
    linux: ['/opt/microsoft/msedge/msedge', '/usr/bin/microsoft-edge', '/usr/bin/microsoft-edge-stable'],
  },
  { name: 'Chromium', linux: ['/usr/bin/chromium', '/usr/bin/chromium-browser'] },
];

export function findBrowser(host: BrowserHost): BrowserProgram | undefined {
  for (const browser of browsers) {
    const path = pathsOf(browser, host).find((candidate) => host.exists(candidate));
    if (path) return { name: browser.name, path };
  }
  return undefined;
}

/** Whether agents can browse on this PC. */
export function hasBrowser({ outside }: Pick<Services, 'outside'>): boolean {
  return findBrowser(hostOf(outside)) !== undefined;
}

export function requireBrowser({ outside }: Pick<Services, 'outside'>): BrowserProgram {
  return (
    findBrowser(hostOf(outside)) ??
    throwUnavailable(
      'No Google Chrome or Microsoft Edge installation was found. Install one of them so agents can use their own browser.',
    )
  );
}

function hostOf({ env }: Services['outside']): BrowserHost {
  return { platform: process.platform, env, exists: existsSync };
}

function pathsOf({ windows, mac, linux }: Browser, { platform, env }: BrowserHost): string[] {
  if (platform === 'darwin') return mac ? [mac] : [];
  if (platform !== 'win32') return linux;
  const folders = [
    env.LOCALAPPDATA,
    env.PROGRAMFILES ?? env.ProgramFiles,
    env['PROGRAMFILES(X86)'] ?? env['ProgramFiles(x86)'],
  ];
  return windows ? folders.flatMap((folder) => (folder ? win32.join(folder, ...windows) : [])) : [];
}
