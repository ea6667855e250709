import { readlinkSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { findBrowser } from '../../../machine/processes/find-browser.ts';
import { BrowserPipe } from './browser-pipe.ts';
import { saveNoSecrets } from './profile.ts';

/** The browser for the app's own window and its workshops. */
export function findChromium(env: NodeJS.ProcessEnv): string | undefined {
  return findBrowser(env, 'Chromium')?.path;
}

interface ChromiumOptions {
  program: string;
  /** Its own folder for what it keeps. */
  profile: string;
  env: NodeJS.ProcessEnv;
  args?: string[];
  showsWebsites?: boolean;
}

/** Chromium refuses to run as root with its sandbox on. */
export const runsWithoutSandbox = () => process.getuid?.() === 0;

export function startChromium({ program, profile, env, args = [], showsWebsites }: ChromiumOptions): BrowserPipe {
  const asRoot = runsWithoutSandbox() ? ['--no-sandbox', '--test-type'] : [];
  const always = [
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--no-default-browser-check',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-sync',
    '--password-store=basic',
    // A part of the window that another one hides goes on painting.
    '--disable-backgrounding-occluded-windows',
  ];
  saveNoSecrets(profile, showsWebsites === true);
  const browser = new BrowserPipe(program, [...always, ...asRoot, ...args], env, showsWebsites);
  void browser.ended.then(() => removeSocket(profile, browser.pid));
  return browser;
}

/** A browser that was killed leaves its socket in the system's folder for temporary files. */
function removeSocket(profile: string, pid: number | undefined): void {
  const target = (name: string) => attempt(() => readlinkSync(join(profile, name))) ?? '';
  const socket = target('SingletonSocket');
  // Another browser may hold the profile by now.
  if (target('SingletonLock').endsWith(`-${pid}`) && /^\.?(org|com)\.[a-z]+\./.test(basename(dirname(socket)))) {
    rmSync(dirname(socket), { recursive: true, force: true });
  }
}
