import { existsSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { presentTexts } from '../../common/text/present-texts.ts';

type Environment = Readonly<Record<string, string | undefined>>;

export interface BrowserProgram {
  name: 'Google Chrome' | 'Microsoft Edge' | 'Chromium';
  path: string;
}

interface Places {
  name: BrowserProgram['name'];
  windows?: string[];
  mac?: string;
  /** Where it lies on Linux, or its name on the search path. */
  linux: string[];
}

const browsers: Places[] = [
  {
    name: 'Google Chrome',
    windows: ['Google', 'Chrome', 'Application', 'chrome.exe'],
    mac: '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    linux: ['/opt/google/chrome/chrome', 'google-chrome-stable', 'google-chrome'],
  },
  {
    name: 'Microsoft Edge',
    windows: ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
    mac: '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
    linux: ['/opt/microsoft/msedge/msedge', 'microsoft-edge-stable', 'microsoft-edge'],
  },
  { name: 'Chromium', linux: ['chromium', 'chromium-browser'] },
];

/** The browser that this PC brought, for the app's own window on Linux and for its agents. */
export function findBrowser(env: Environment, preferred?: BrowserProgram['name']): BrowserProgram | undefined {
  const inOrder = browsers.toSorted((a, b) => Number(b.name === preferred) - Number(a.name === preferred));
  for (const browser of inOrder) {
    const path = pathsOf(browser, env).find((candidate) => existsSync(candidate));
    if (path) return { name: browser.name, path };
  }
  return undefined;
}

function pathsOf({ windows, mac, linux }: Places, env: Environment): string[] {
  if (process.platform === 'darwin') return mac ? [mac] : [];
  if (process.platform === 'win32') {
    const folders = [
      env.LOCALAPPDATA,
      env.PROGRAMFILES ?? env.ProgramFiles,
      env['PROGRAMFILES(X86)'] ?? env['ProgramFiles(x86)'],
    ];
    return windows ? presentTexts(folders).map((parent) => win32.join(parent, ...windows)) : [];
  }
  const folders = [...(env.PATH ?? '').split(':').filter((folder) => posix.isAbsolute(folder)), '/usr/bin'];
  return linux.flatMap((name) => folders.map((folder) => posix.resolve(folder, name)));
}
