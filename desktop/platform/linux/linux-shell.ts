import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { secondMs } from '../../../common/time/durations.ts';
import type { PageScripts } from '../chromium/app-page.ts';
import { findChromium } from '../chromium/start-chromium.ts';
import { Workshops } from '../chromium/workshops.ts';
import { startRuntimeChild } from '../node/start-runtime-child.ts';
import type { ShellWindow, WindowOptions, Workshop, WorkshopOptions } from '../shell.ts';
import type { LinuxWindow } from './linux-window.ts';
import { openLinuxWindow } from './linux-windows.ts';

const maxTries = 3;

export interface LinuxShellOptions {
  env: NodeJS.ProcessEnv;
  /** Where the browser keeps what the app's pages store. */
  profile: string;
  /** The folder of the scripts that the build made for the pages. */
  pageScripts: string;
}

/** The window side of the app on a Linux desktop. Fails where there is no screen, or no browser. */
export class LinuxShell {
  readonly platform = 'linux';
  readonly startRuntime = startRuntimeChild;
  readonly #windows = new Set<ShellWindow>();
  #browser?: Promise<void>;

  readonly #workshops: Workshops;

  constructor(private readonly options: LinuxShellOptions) {
    const { env, profile } = options;
    this.#workshops = new Workshops({ env, profile: `${profile}-unseen` });
  }

  async openWindow(wanted: WindowOptions): Promise<ShellWindow> {
    const { env, profile } = this.options;
    const chromium = findChromium(env);
    if (!chromium) throw new Error('Tamsel needs Chromium or Chrome for its window: install one of them.');
    if (!env.DISPLAY) throw new Error('There is no screen here.');
    const scripts: PageScripts = {
      relay: this.#script('relay'),
      pageShell: this.#script('page-shell'),
      frameKeys: this.#script('frame-keys'),
    };
    const onBrowser = (ended: Promise<void>) => {
      this.#browser = ended;
    };
    const options = { chromium, profile, display: env.DISPLAY, env, scripts, onBrowser };
    // The browser of a window that has just closed still holds the profile.
    if (this.#windows.size === 0) await this.#browser;
    const window = await this.#openSurely(() => openLinuxWindow(options, wanted));
    this.#windows.add(window);
    window.onChange((what) => {
      if (what === 'destroyed') this.#windows.delete(window);
    });
    return window;
  }

  openWorkshop(wanted: WorkshopOptions): Promise<Workshop> {
    return this.#workshops.open(wanted);
  }

  async close(): Promise<void> {
    for (const window of [...this.#windows]) window.destroy();
    // The next start of the app cannot use the profile before.
    await Promise.all([this.#browser, this.#workshops.close()]);
  }

  /** A browser that was killed, or that finds its profile still held by the one before, works the next time. */
  async #openSurely(open: () => Promise<LinuxWindow>): Promise<LinuxWindow> {
    for (let tries = 1; ; tries++) {
      try {
        return await open();
      } catch (error) {
        if (tries === maxTries) throw error;
        await delay(secondMs / 2);
      }
    }
  }

  #script(name: string): string {
    return readFileSync(join(this.options.pageScripts, `${name}.js`), 'utf8');
  }
}
