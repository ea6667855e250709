import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserPipe } from './browser-pipe.ts';

const names = ['chromium', 'google-chrome-stable', 'google-chrome', 'chromium-browser', 'microsoft-edge-stable'];

/** The browser that this system brought. */
export function findChromium(env: NodeJS.ProcessEnv): string | undefined {
  const folders = (env.PATH ?? '').split(':').filter(Boolean);
  const found = names.flatMap((name) => folders.map((folder) => join(folder, name)));
  return found.find((path) => existsSync(path));
}

interface ChromiumOptions {
  program: string;
  /** Its own folder for what it keeps. */
  profile: string;
  env: NodeJS.ProcessEnv;
  args?: string[];
}

/** Chromium refuses to run as root with its sandbox on. */
export const runsWithoutSandbox = () => process.getuid?.() === 0;

export function startChromium({ program, profile, env, args = [] }: ChromiumOptions): BrowserPipe {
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
  return new BrowserPipe(program, [...always, ...asRoot, ...args], env);
}
