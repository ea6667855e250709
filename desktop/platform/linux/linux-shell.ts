import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { PageScripts } from '../chromium/app-page.ts';
import { findChromium } from '../chromium/start-chromium.ts';
import { Workshops } from '../chromium/workshops.ts';
import { startRuntimeChild } from '../node/start-runtime-child.ts';
import type {
  FloatingOptions,
  FloatingWindow,
  ShellWindow,
  WindowOptions,
  Workshop,
  WorkshopOptions,
} from '../shell.ts';
import type { WebTabs, WebTabsOptions } from '../web-tabs.ts';
import { AgentWindows } from '../x11/agent-windows.ts';
import { LinuxFloating } from './linux-floating.ts';
import type { LinuxWindow } from './linux-window.ts';
import { openLinuxWindow } from './linux-windows.ts';
import { asLinuxWindow, LinuxWebTabs } from './tabs/linux-web-tabs.ts';
import { TabsBrowser } from './tabs/tabs-browser.ts';
import { WindowBrowser } from './window-browser.ts';

/** On a busy PC. */
const openMs = 90_000;

export interface LinuxShellOptions {
  env: NodeJS.ProcessEnv;
  /** Where the browser keeps what the app's pages store. */
  profile: string;
  /** The folder of the scripts that the build made for the pages. */
  pageScripts: string;
  /** The folder in which agents' browsers have their profiles. */
  agentProfiles?: string;
}

const noBrowserText = `Tamsel needs a browser for its window, and there is none. Install Chromium, Google Chrome or Microsoft Edge, then start Tamsel again. Where your system's packages have none of them, their makers' websites do.`;
const brokenBrowserText = (program: string) =>
  `The browser for Tamsel's window does not start: ${program}. Run that in a terminal to see why, and mend it or install another one in its place, then start Tamsel again.`;

/** The window side of the app on a Linux desktop. Fails where there is no screen, or no browser. */
export class LinuxShell {
  readonly platform = 'linux';
  readonly startRuntime = startRuntimeChild;
  readonly #windows = new Set<ShellWindow>();
  /** Of the last window. */
  #browser?: WindowBrowser;
  /** Of the next window. */
  #started?: Promise<WindowBrowser>;
  readonly #workshops: Workshops;
  readonly #tabs = new Set<WebTabs>();
  readonly #floating = new Set<WindowBrowser>();
  readonly #agentWindows?: Promise<AgentWindows | undefined>;
  #isClosed = false;

  constructor(private readonly options: LinuxShellOptions) {
    const { env, profile, agentProfiles } = options;
    this.#workshops = new Workshops({ env, profile: `${profile}-unseen` });
    if (env.DISPLAY && agentProfiles)
      this.#agentWindows = AgentWindows.watch(env.DISPLAY, agentProfiles).catch(() => undefined);
  }

  /** Fails where there is no browser or screen. `openWindow` does it by itself, but then has to wait for it. */
  startBrowser(): Promise<WindowBrowser> {
    this.#started ??= this.#startBrowser();
    return this.#started;
  }

  async openWindow(wanted: WindowOptions): Promise<ShellWindow> {
    const starting = this.startBrowser();
    const scripts: PageScripts = {
      relay: this.#script('relay'),
      pageShell: this.#script('page-shell'),
      frameKeys: this.#script('frame-keys'),
    };
    const window = await this.#openSurely(starting, wanted, scripts);
    this.#windows.add(window);
    window.onChange((what) => {
      if (what === 'destroyed') this.#windows.delete(window);
    });
    return window;
  }

  webTabs(window: ShellWindow, options: WebTabsOptions): WebTabs {
    const websiteScript = `const takesMenus = ${options.onMenu !== undefined}; ${this.#script('website')}`;
    const tabs = new LinuxWebTabs(
      asLinuxWindow(window),
      (signal) => TabsBrowser.start({ ...this.#place(), profile: options.profile, websiteScript, signal }),
      options,
    );
    this.#tabs.add(tabs);
    return tabs;
  }

  async openFloating(wanted: FloatingOptions): Promise<FloatingWindow> {
    // Born under the pointer, the page would show the tooltip of what it believes to be there until the pointer comes by.
    const aside = ['--window-position=-5000,-5000', '--window-size=44,44'];
    const args = [`--force-device-scale-factor=${wanted.scale}`, ...aside];
    const profile = `${this.options.profile}-floating`;
    const browser = await WindowBrowser.start({ ...this.#place(), profile, first: wanted.address, args });
    try {
      const floating = await LinuxFloating.open(browser, wanted);
      this.#floating.add(browser);
      void browser.pipe.ended.then(() => this.#floating.delete(browser));
      return floating;
    } catch (error) {
      await browser.close();
      throw error;
    }
  }

  async wantAgentWindow(profile: string, wanted: boolean): Promise<void> {
    await (await this.#agentWindows)?.want(profile, wanted);
  }

  openWorkshop(wanted: WorkshopOptions): Promise<Workshop> {
    return this.#workshops.open(wanted);
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    void this.#agentWindows?.then((windows) => windows?.close());
    for (const window of [...this.#windows]) window.destroy();
    await this.#started?.then(
      (browser) => browser.close(),
      () => {},
    );
    // The next start of the app cannot use the profile before.
    const others = [this.#workshops, ...this.#tabs, ...this.#floating];
    await Promise.all([this.#browser, ...others].map((one) => one?.close()));
  }

  /** A browser that is killed as its window opens, or hangs, gets a successor. */
  async #openSurely(
    starting: Promise<WindowBrowser>,
    wanted: WindowOptions,
    scripts: PageScripts,
    triesLeft = 2,
  ): Promise<LinuxWindow> {
    const browser = await starting.finally(() => (this.#started = undefined));
    const giveUp = setTimeout(() => void browser.close(), openMs);
    try {
      return await openLinuxWindow(browser, wanted, scripts);
    } catch (error) {
      await browser.close();
      if (this.#isClosed) throw error;
      if (triesLeft === 0) throw new Error(brokenBrowserText(this.#place().chromium), { cause: error });
      return this.#openSurely(this.startBrowser(), wanted, scripts, triesLeft - 1);
    } finally {
      clearTimeout(giveUp);
    }
  }

  async #startBrowser(): Promise<WindowBrowser> {
    const place = this.#place();
    // While a former one ends, it would take over whatever begins on its profile.
    await this.#browser?.pipe.ended;
    this.#browser = await WindowBrowser.start({ ...place, profile: this.options.profile });
    return this.#browser;
  }

  #place() {
    const { env } = this.options;
    const chromium = findChromium(env);
    if (!chromium) throw new Error(noBrowserText);
    if (!env.DISPLAY) throw new Error('There is no screen here.');
    return { chromium, display: env.DISPLAY, env };
  }

  #script(name: string): string {
    return readFileSync(join(this.options.pageScripts, `${name}.js`), 'utf8');
  }
}
