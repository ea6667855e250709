import { join } from 'node:path';
import { asObject, asObjects, asText, type JsonObject } from '../../../../common/json.ts';
import { keepNewest } from '../../../../common/keep-newest.ts';
import { minuteMs } from '../../../../common/time/durations.ts';
import type { BrowserPipe } from '../../chromium/browser-pipe.ts';
import { DocumentHold } from '../../chromium/document-hold.ts';
import type { Tab } from '../../chromium/tab.ts';
import type { ShellWindow } from '../../shell.ts';
import type { AskedDocument, WebTab, WebTabs, WebTabsOptions } from '../../web-tabs.ts';
import { LinuxWindow } from '../linux-window.ts';
import { isWebsite } from './follow-page.ts';
import { LinuxWebTab, type PageSource } from './linux-web-tab.ts';
import { saveDownloads } from './save-downloads.ts';
import type { TabFacts, TabsBrowser } from './tabs-browser.ts';

/** Without a tab, its browser is not worth its memory for longer. */
const restMs = minuteMs;

const mostKept = 1000;

type MayLoad = (document: AskedDocument) => boolean;

/** The person's websites over the app's window. Their browser starts with the first, and anew after a crash. */
export class LinuxWebTabs implements WebTabs {
  readonly #tabs = new Set<LinuxWebTab>();
  /** Pages that others opened, on their way to a window to themselves. */
  readonly #adopting = new Set<Promise<void>>();
  #browser?: Promise<TabsBrowser>;
  #hold?: DocumentHold;
  #mayLoad?: MayLoad;
  readonly #closing = new AbortController();
  #rest?: NodeJS.Timeout;
  /** A download outlasts its tab. */
  #isSaving = () => false;

  constructor(
    private window: LinuxWindow,
    private readonly start: (signal: AbortSignal) => Promise<TabsBrowser>,
    private readonly options: WebTabsOptions,
  ) {
    this.#leaveWith(window);
  }

  open(): WebTab {
    return this.#add(this.#openPage);
  }

  moveTo(window: ShellWindow): void {
    this.window = asLinuxWindow(window);
    this.#leaveWith(this.window);
    for (const tab of this.#tabs) tab.moveTo(this.window);
  }

  async holdDocuments(mayLoad?: MayLoad): Promise<void> {
    this.#mayLoad = mayLoad;
    await this.#hold?.set(mayLoad);
  }

  async forgetPast(): Promise<void> {
    const browser = await this.#running();
    await browser.ask('browsingData.removeHistory', {});
    if (this.#tabs.size === 0) this.#restSoon();
  }

  async close(): Promise<void> {
    this.#closing.abort();
    for (const tab of this.#tabs) tab.hasClosed();
    clearTimeout(this.#rest);
    await this.#end();
  }

  async #end(): Promise<void> {
    const ending = this.#browser;
    this.#browser = undefined;
    await ending?.then(
      (browser) => browser.close(),
      () => {},
    );
  }

  readonly #openPage: PageSource = async () => {
    const browser = await this.#running();
    return { browser, opened: await browser.open() };
  };

  #add(first: PageSource, isOpened = false): LinuxWebTab {
    const parts = { window: () => this.window, options: this.options, another: this.#openPage, isOpened };
    const tab = new LinuxWebTab(parts, first);
    this.#tabs.add(tab);
    tab.onChange(() => {
      if (tab.state.gone === 'closed' && this.#tabs.delete(tab)) this.#restSoon();
    });
    return tab;
  }

  #restSoon(): void {
    clearTimeout(this.#rest);
    this.#rest = setTimeout(() => {
      if (this.#isSaving()) this.#restSoon();
      else if (this.#tabs.size === 0) void this.#end();
    }, restMs);
    this.#rest.unref();
  }

  #leaveWith(window: LinuxWindow): void {
    window.onChange((what) => {
      if (what === 'destroyed') for (const tab of this.#tabs) tab.leaveWindow();
    });
  }

  #running(): Promise<TabsBrowser> {
    if (this.#closing.signal.aborted) return Promise.reject(new Error('The websites were closed.'));
    this.#browser ??= this.#startOnce();
    return this.#browser;
  }

  #startOnce(): Promise<TabsBrowser> {
    const forget = () => {
      if (this.#browser === starting) this.#browser = undefined;
    };
    const starting: Promise<TabsBrowser> = this.#begin(forget).catch((error) => {
      forget();
      throw error;
    });
    return starting;
  }

  async #begin(forget: () => void): Promise<TabsBrowser> {
    const browser = await this.start(this.#closing.signal);
    const { pipe, windows } = browser;
    // Before the tabs hear of it, which may come back at once.
    void pipe.ended.then(() => {
      forget();
      void browser.close();
    });
    windows.onDialog = (dialog) => this.window.frame.putBelow(dialog);
    const origins = new PageOrigins(pipe);
    browser.onTab((event) => {
      const tab = this.#tabOf(event.id);
      if (event.what === 'created') this.#adoptSafely(browser, origins, event.tab);
      else if (event.what === 'changed') tab?.hear(event.tab);
      else if (event.what === 'removed') tab?.hasClosed();
      else if (event.what === 'zoom') tab?.readZoomSoon();
      else if (event.what === 'sign-in') tab?.hearSignIn();
      else if (tab) this.options.onMenu?.(tab, event.place);
    });
    this.#hold = new DocumentHold(pipe);
    if (this.#mayLoad) await this.#hold.set(this.#mayLoad);
    this.#isSaving = await saveDownloads(pipe, {
      folder: join(this.options.profile, 'tamsel-downloads'),
      tabOf: (frame) => this.#saverOf(origins, frame),
      onDownload: this.options.onDownload,
    });
    return browser;
  }

  #tabOf(id: number | undefined): LinuxWebTab | undefined {
    return [...this.#tabs].find((tab) => id !== undefined && tab.page?.id === id);
  }

  async #ownerOf(origins: PageOrigins, frame: string, among = [...this.#tabs]): Promise<LinuxWebTab | undefined> {
    const tabs = new Map(among.flatMap((tab) => (tab.page ? [[tab.page.session, tab]] : [])));
    const page = await origins.find(frame, [...tabs.keys()]);
    return page && tabs.get(page);
  }

  /** The tab that a file belongs to. What opened for nothing but the file is none, and closes. */
  async #saverOf(origins: PageOrigins, frame: string): Promise<WebTab | undefined> {
    await Promise.all(this.#adopting);
    const all = [...this.#tabs];
    const owner = await this.#ownerOf(
      origins,
      frame,
      all.filter((tab) => !tab.isUnused),
    );
    for (const tab of all) if (tab.isUnused && tab.page?.target === frame) tab.close();
    // Nothing tells who opened a page by a press with Ctrl: whoever had the keyboard.
    return owner ?? all.find(({ state }) => state.focused) ?? all.find(({ state }) => state.shown);
  }

  #adoptSafely(browser: TabsBrowser, origins: PageOrigins, tab: TabFacts): void {
    const adopting = this.#adopt(browser, origins, tab)
      .catch(() => void browser.ask('tabs.remove', tab.id).catch(() => {}))
      .finally(() => this.#adopting.delete(adopting));
    this.#adopting.add(adopting);
  }

  /** A page opened it, or the browser itself, whose own pages have no place here. */
  async #adopt(browser: TabsBrowser, origins: PageOrigins, facts: TabFacts): Promise<void> {
    const { id, windowId, openerTabId, active } = facts;
    const opener = this.#tabOf(openerTabId) ?? (await this.#ownerOf(origins, (await browser.targetOf(id)) ?? ''));
    if (!opener) {
      await browser.ask('tabs.remove', id);
      return;
    }
    const { type } = asObject(await browser.ask('windows.get', windowId));
    const opened = await browser.takeOut(id);
    const { pendingUrl, url: shown } = asObject(await browser.ask('tabs.get', id));
    const url = asText(pendingUrl) || asText(shown);
    if (!isWebsite(url)) {
      await browser.ask('tabs.remove', id);
      return;
    }
    const inWindow = active ? 'front' : 'behind';
    const tab = this.#add(async () => ({ browser, opened }), true);
    this.options.onPopUp(tab, { opener, url, asked: type === 'normal' ? inWindow : 'window' });
    await tab.ready;
    // Its name and icon may have come before anybody followed it.
    tab.hear((await browser.ask('tabs.get', id)) as TabFacts);
  }
}

export function asLinuxWindow(window: ShellWindow): LinuxWindow {
  if (window instanceof LinuxWindow) return window;
  throw new Error('Websites stand only over a window of this shell.');
}

/** Which page a frame lies in, and which one opened that. */
class PageOrigins {
  /** By page. A page that only saves a file is gone before anybody can ask the browser who opened it. */
  readonly #openers = new Map<string, string>();

  constructor(private readonly pipe: BrowserPipe) {
    pipe.on('Target.targetCreated', ({ targetInfo }) => {
      const { targetId, openerId } = asObject(targetInfo);
      if (!openerId) return;
      this.#openers.set(asText(targetId), asText(openerId));
      keepNewest(this.#openers, mostKept);
    });
  }

  /** The first of these pages that a frame lies in, or that opened the page it lies in. */
  async find(frame: string, pages: Tab[]): Promise<Tab | undefined> {
    const { targetInfos } = await this.pipe.call('Target.getTargets', { filter: [{}] });
    const targets = new Map(asObjects(targetInfos).map((target) => [asText(target.targetId), target]));
    const trees = new Map<Tab, string>();
    let at = frame;
    for (let steps = 0; at && steps <= targets.size + this.#openers.size; steps++) {
      const known = pages.find(({ targetId }) => targetId === at);
      if (known) return known;
      const above = aboveOf(targets.get(at)) || this.#openers.get(at);
      if (above || targets.has(at)) at = above ?? '';
      else {
        // A frame of the same site is part of a page, and no page to the browser's tools.
        if (trees.size === 0) for (const page of pages) trees.set(page, await frameTree(page));
        return [...trees].find(([, tree]) => tree.includes(at))?.[0];
      }
    }
    return undefined;
  }
}

const aboveOf = ({ parentFrameId, openerId }: JsonObject = {}) => asText(parentFrameId) || asText(openerId);

async function frameTree(page: Tab): Promise<string> {
  return JSON.stringify(await page.call('Page.getFrameTree').catch(() => ({})));
}
