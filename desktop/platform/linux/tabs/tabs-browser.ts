import { asObject, asText, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import type { BrowserPipe } from '../../chromium/browser-pipe.ts';
import { startChromium } from '../../chromium/start-chromium.ts';
import { Tab } from '../../chromium/tab.ts';
import type { MenuPlace } from '../../web-tabs.ts';
import { BrowserWindows } from '../../x11/browser-windows.ts';
import { Desk } from '../../x11/desk.ts';
import { ViewKeys } from '../../x11/view-keys.ts';
import { profileFree } from '../window-browser.ts';
import { settleProfile, writeHomePage } from './tabs-profile.ts';

const binding = 'tamselTell';
const height = 600;
/** No two windows that wait to be found are of one width. All of them fit on a small screen. */
const widths = { least: 280, step: 4, count: 40 };

/** What the browser itself says of a tab. */
export interface TabFacts {
  id: number;
  windowId: number;
  openerTabId?: number;
  active?: boolean;
  title?: string;
  pendingUrl?: string;
  url?: string;
  status?: 'loading' | 'complete' | 'unloaded';
  audible?: boolean;
  favIconUrl?: string;
}

/** A page with a window to itself. */
export interface PageWindow {
  id: number;
  target: string;
  window: number;
}

export type TabEvent =
  | { what: 'created'; id: number; tab: TabFacts }
  | { what: 'changed'; id: number; tab: TabFacts }
  | { what: 'removed'; id: number }
  | { what: 'menu'; id: number; place: MenuPlace };

interface Options {
  chromium: string;
  profile: string;
  display: string;
  env: NodeJS.ProcessEnv;
  /** Runs beside each website. */
  websiteScript: string;
}

/**
 * The browser of the person's websites. Its tools know neither how loud a tab is nor how large its letters are, so it
 * has a page of our own in it, which asks as its extensions do.
 */
export class TabsBrowser {
  readonly #listeners = new Set<(event: TabEvent) => void>();
  /** Of this process, not yet told of. */
  readonly #opening = new Set<Promise<PageWindow>>();
  readonly #own = new Set<number>();
  #opened = 0;
  /** How many of the screen's make a point of its pages. */
  pixels = 1;

  static async start({ chromium, profile, display, env, websiteScript }: Options): Promise<TabsBrowser> {
    const desk = await Desk.connect(display);
    const windows = new BrowserWindows(desk, () => pipe.pid);
    await Promise.all([desk.settled(), profileFree(profile)]);
    settleProfile(profile);
    const args = [
      '--ozone-platform=x11',
      '--enable-unsafe-extension-debugging',
      '--hide-crash-restore-bubble',
      // The app's own addresses are names that nobody can own. Whatever a network makes of them, no website learns it.
      '--host-resolver-rules=MAP *.invalid ~NOTFOUND',
      'about:blank',
    ];
    const pipe = startChromium({ program: chromium, profile, env, args });
    const died = pipe.ended.then(() => Promise.reject(new Error('The browser ended as it started.')));
    const { home, address } = await Promise.race([openHome(pipe, writeHomePage(profile, websiteScript)), died]);
    const browser = new TabsBrowser(desk, windows, pipe, await ViewKeys.open(desk), home, address);
    await browser.#listen();
    return browser;
  }

  private constructor(
    readonly desk: Desk,
    readonly windows: BrowserWindows,
    readonly pipe: BrowserPipe,
    readonly keys: ViewKeys,
    private readonly home: Tab,
    private readonly homeAddress: string,
  ) {}

  onTab(listener: (event: TabEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  open(): Promise<PageWindow> {
    return this.#openWindow({ url: 'about:blank' });
  }

  /** Gives a tab that a page opened a window to itself. It keeps its opener. */
  takeOut(id: number): Promise<PageWindow> {
    return this.#openWindow({ tabId: id });
  }

  async targetOf(id: number): Promise<string | undefined> {
    const targets = (await this.ask('debugger.getTargets')) as { id: string; tabId?: number }[];
    return targets.find(({ tabId }) => tabId === id)?.id;
  }

  /** One of the calls that extensions have. */
  async ask(method: string, ...given: unknown[]): Promise<unknown> {
    const expression = `chrome.${method}(${given.map((one) => JSON.stringify(one)).join()})`;
    const options = { awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.home.call('Runtime.evaluate', { expression, ...options });
    if (exceptionDetails) throw new Error(asText(asObject(asObject(exceptionDetails).exception).description));
    return asObject(result).value;
  }

  async close(): Promise<void> {
    this.windows.stop();
    await this.pipe.close();
    this.desk.close();
  }

  #openWindow(content: JsonObject): Promise<PageWindow> {
    const width = widths.least + widths.step * (this.#opened++ % widths.count);
    const opening = this.#find(
      this.ask('windows.create', { ...content, type: 'popup', focused: false, width, height }),
    );
    this.#opening.add(opening);
    void opening.catch(() => {}).then(() => this.#opening.delete(opening));
    return opening.then(async (found) => ({ ...found, window: await this.windows.take(width * this.pixels) }));
  }

  async #find(created: Promise<unknown>): Promise<PageWindow> {
    const { tabs } = asObject(await created);
    const id = Number(asObject(Array.isArray(tabs) ? tabs[0] : undefined).id);
    this.#own.add(id);
    const target = await this.targetOf(id);
    if (!target) throw new Error('This page closed as it opened.');
    return { id, target, window: 0 };
  }

  async #listen(): Promise<void> {
    this.home.on('Runtime.bindingCalled', ({ payload }) => {
      const [name, ...args] = tryParseJson(String(payload)) as [string, ...unknown[]];
      this.#hear(name, args);
    });
    this.home.on('Inspector.targetCrashed', () => void this.#revive().catch(() => this.pipe.close()));
    await this.pipe.call('Target.setDiscoverTargets', { discover: true });
    await this.home.call('Inspector.enable');
    await this.home.call('Runtime.enable');
    await this.home.call('Runtime.addBinding', { name: binding });
    await this.#listenInside();
  }

  /** Without its home page the browser answers nothing any more. */
  async #revive(): Promise<void> {
    await openPage(this.home, this.homeAddress);
    await this.#listenInside();
  }

  async #listenInside(): Promise<void> {
    const expression = `for (const name of ['onCreated', 'onUpdated', 'onRemoved'])
      chrome.tabs[name].addListener((...args) => ${binding}(JSON.stringify([name, ...args])));
      chrome.runtime.onMessage.addListener((place, { tab }) => ${binding}(JSON.stringify(['menu', place, tab.id])));
      devicePixelRatio`;
    const { result } = await this.home.call('Runtime.evaluate', { expression });
    this.pixels = Number(asObject(result).value) || 1;
  }

  #hear(name: string, args: unknown[]): void {
    if (name === 'onRemoved') this.#tell({ what: 'removed', id: Number(args[0]) });
    else if (name === 'menu') this.#tell({ what: 'menu', place: args[0] as MenuPlace, id: Number(args[1]) });
    else if (name === 'onUpdated') this.#tell({ what: 'changed', id: Number(args[0]), tab: args[2] as TabFacts });
    else void this.#created(args[0] as TabFacts);
  }

  /** Which of the new tabs are our own is known only once they are there. */
  async #created(tab: TabFacts): Promise<void> {
    await Promise.allSettled(this.#opening);
    if (!this.#own.has(tab.id)) this.#tell({ what: 'created', id: tab.id, tab });
  }

  #tell(event: TabEvent): void {
    for (const listener of [...this.#listeners]) listener(event);
  }
}

/** The browser's first page becomes ours. */
async function openHome(pipe: BrowserPipe, folder: string) {
  const { id } = await pipe.call('Extensions.loadUnpacked', { path: folder });
  const { targetInfos } = await pipe.call('Target.getTargets');
  const pages = (targetInfos as JsonObject[]).filter(({ type }) => type === 'page');
  const home = await Tab.attach(pipe, String(pages[0]?.targetId));
  await home.call('Page.enable');
  const address = `chrome-extension://${id}/home.html`;
  await openPage(home, address);
  return { home, address };
}

async function openPage(page: Tab, url: string): Promise<void> {
  const loaded = new Promise<void>((resolve) => {
    const stop = page.on('Page.loadEventFired', () => {
      stop();
      resolve();
    });
  });
  await page.call('Page.navigate', { url });
  await loaded;
}
