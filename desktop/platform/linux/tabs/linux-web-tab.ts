import { setTimeout as delay } from 'node:timers/promises';
import { asObject, asText } from '../../../../common/json.ts';
import { waitAtMost } from '../../../../common/time/wait-at-most.ts';
import { freePage } from '../../chromium/free-page.ts';
import { LateDevtools } from '../../chromium/late-devtools.ts';
import { Tab } from '../../chromium/tab.ts';
import type { SignIn, WebPlace, WebTab, WebTabChange, WebTabState, WebTabsOptions } from '../../web-tabs.ts';
import type { LinuxWindow } from '../linux-window.ts';
import { type Found, TextFinder } from './find-text.ts';
import { followPage, isWebsite } from './follow-page.ts';
import { dialogWidths, type Stand, TabView, withRoomToAsk } from './tab-view.ts';
import type { PageWindow, TabFacts, TabsBrowser } from './tabs-browser.ts';

interface OpenPage extends PageWindow {
  browser: TabsBrowser;
  session: Tab;
  finder: TextFinder;
  view: TabView;
}

interface Parts {
  window(): LinuxWindow;
  options: WebTabsOptions;
  /** For a page that went along with its browser. */
  another: PageSource;
  /** Another page opened it. */
  isOpened: boolean;
}

/** Until the browser has followed the wheel. */
const wheelMs = 150;
const strangerMs = 2000;
const lookMs = 250;
/** The browser's question is there by then, if there is one. */
const looksForQuestion = 12;

/** Where a new page comes from. */
export type PageSource = () => Promise<{ browser: TabsBrowser; opened: PageWindow }>;

/** Until its page is there, it remembers what is wanted of it. */
export class LinuxWebTab implements WebTab {
  state: WebTabState = {
    url: 'about:blank',
    title: '',
    loading: false,
    back: false,
    forward: false,
    audible: false,
    focused: false,
    shown: false,
    developerTools: false,
    icons: [],
  };
  readonly devtools = new LateDevtools();
  /** Its first page is there, or never will be. */
  readonly ready: Promise<void>;
  /** While there is one. */
  page?: OpenPage;
  readonly #listeners = new Set<(what: WebTabChange) => void>();
  #opening: Promise<OpenPage>;
  #stand: Stand = { paints: false };
  /** The page waits for an answer of the person. */
  #asks = false;
  /** The browser does, before another program opens. */
  #asksForProgram = false;
  /** The person may be asked about it right now. */
  #leaving?: Promise<boolean>;
  #zoom = 1;
  #muted = false;
  #zoomRead?: NodeJS.Timeout;
  #hasLoaded = false;

  constructor(
    private readonly parts: Parts,
    first: PageSource,
  ) {
    this.#opening = this.#open(first);
    // What closes as it opens is never found.
    this.ready = this.#opening.then(
      () => {},
      () => (parts.isOpened ? this.hasClosed() : this.#browserEnded()),
    );
  }

  /** Another page opened it, and it has shown nothing yet. */
  get isUnused(): boolean {
    return this.parts.isOpened && !this.#hasLoaded;
  }

  onChange(listener: (what: WebTabChange) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async load(url: string): Promise<void> {
    if (!isWebsite(url)) throw new Error('Only websites open here.');
    this.#revive();
    const { url: before, gone } = this.state;
    this.#tell({ url, loading: true, gone: undefined });
    const { session } = await this.#opening;
    if (!gone) await this.free();
    const { errorText } = await session.call('Page.navigate', { url });
    // A download leaves the page that was there, and so does another address that was asked for meanwhile.
    if (errorText !== 'net::ERR_ABORTED') {
      if (errorText) throw new Error(String(errorText));
    } else if (this.state.url === url) this.#tell({ url: before, loading: false });
  }

  reload(hard = false): void {
    if (this.state.gone === 'crashed') void this.load(this.state.url).catch(() => {});
    else {
      this.#do(async ({ session }) => {
        await this.free();
        if (this.state.gone) await this.load(this.state.url);
        else await session.call('Page.reload', { ignoreCache: hard });
      });
    }
  }

  stop(): void {
    this.#do(({ session }) => session.call('Page.stopLoading'));
  }

  opened(): Promise<unknown> {
    return this.#opening;
  }

  async free(): Promise<void> {
    if (this.state.signIn) return this.#withdraw();
    // A page that asks something or has crashed answers nothing either.
    if (this.page && !this.#asks && !this.state.gone) await freePage(this.page.session);
  }

  signIn(given?: SignIn): void {
    this.page?.browser.signIns.settle(this.page.id, given);
    this.hearSignIn();
  }

  /** Nobody signs in. What the server has for strangers comes first, and until then the page answers nothing. */
  async #withdraw(): Promise<void> {
    let stop = () => {};
    const arrived = new Promise<void>((resolve) => {
      stop = this.onChange((what) => void (what !== 'state' && resolve()));
    });
    this.signIn();
    await waitAtMost(strangerMs, arrived).finally(stop);
  }

  /** A server asks for one, or does so no more. */
  hearSignIn(): void {
    this.#tell({ signIn: this.page?.browser.signIns.of(this.page.id) });
  }

  go(by: 1 | -1): void {
    this.#do(async ({ session }) => {
      const { currentIndex, entries } = await session.call('Page.getNavigationHistory');
      const entry = (entries as { id: number }[])[Number(currentIndex) + by];
      if (entry) await this.free();
      if (entry) await session.call('Page.navigateToHistoryEntry', { entryId: entry.id });
    });
  }

  place(at: WebPlace): void {
    this.#tell({ shown: true });
    this.#setStand({ at });
  }

  park(paints: boolean, size?: { width: number; height: number }): void {
    this.#tell({ shown: false, focused: false });
    this.#setStand({ paints, size });
  }

  focus(): void {
    this.#do(async ({ view }) => view.focus());
  }

  setZoom(factor: number): void {
    this.#zoom = factor;
    this.#do((page) => this.#applyZoom(page));
  }

  /** The person changes it past this process. */
  readZoomSoon(): void {
    clearTimeout(this.#zoomRead);
    this.#zoomRead = setTimeout(() => this.#do((page) => this.#readZoom(page)), wheelMs).unref();
  }

  setMuted(muted: boolean): void {
    this.#muted = muted;
    this.#do((page) => this.#applyMuted(page));
  }

  async find(text: string, { next = false, forward = true }: { next?: boolean; forward?: boolean }): Promise<Found> {
    const { finder } = await this.#opening;
    return finder.find(text, next ? (forward ? 1 : -1) : 0);
  }

  stopFind(): void {
    this.#do(({ finder }) => finder.find('', 0));
  }

  async capture(): Promise<{ jpeg: Uint8Array; width: number; height: number }> {
    const { session } = await this.#opening;
    const [{ data }, { cssVisualViewport }] = await Promise.all([
      session.call('Page.captureScreenshot', { format: 'jpeg', quality: 80 }),
      session.call('Page.getLayoutMetrics'),
    ]);
    const { clientWidth, clientHeight } = asObject(cssVisualViewport);
    return {
      jpeg: Buffer.from(String(data), 'base64'),
      width: Math.round(Number(clientWidth) * this.#zoom),
      height: Math.round(Number(clientHeight) * this.#zoom),
    };
  }

  toggleDeveloperTools(): void {
    this.#do(async ({ browser, target }) => {
      const { pipe } = browser;
      const open = await pipe.call('Target.getDevToolsTarget', { targetId: target });
      if (open.targetId) return pipe.call('Target.closeTarget', open);
      const { targetId } = await pipe.call('Target.openDevTools', { targetId: target });
      this.#tell({ developerTools: true });
      const stop = pipe.on('Target.targetDestroyed', (gone) => {
        if (gone.targetId !== targetId) return;
        stop();
        this.#tell({ developerTools: false });
      });
    });
  }

  leave(): Promise<boolean> {
    this.#leaving ??= this.#leave().finally(() => (this.#leaving = undefined));
    return this.#leaving;
  }

  async #leave(): Promise<boolean> {
    // What asks something else already would not hear of it.
    if (!this.page || this.state.gone || this.#asks) return true;
    const { session } = this.page;
    await this.free();
    return new Promise((resolve) => {
      const settle = (hasLeft: boolean) => {
        for (const stop of stops) stop();
        resolve(hasLeft);
      };
      const stops = [
        session.on('Page.javascriptDialogClosed', ({ result }) => void (result === false && settle(false))),
        this.onChange((what) => void (what === 'gone' && settle(true))),
      ];
      session.call('Page.close').catch(() => settle(true));
    });
  }

  close(): void {
    this.#do(({ browser, target }) => browser.pipe.call('Target.closeTarget', { targetId: target }));
    this.hasClosed();
  }

  /** The window it stood in has closed. */
  leaveWindow(): void {
    this.park(false);
  }

  /** From now on it can stand in this one. */
  moveTo(window: LinuxWindow): void {
    this.page?.view.moveTo(window);
  }

  /** By itself, or by `close`. */
  hasClosed(): void {
    if (this.state.gone === 'closed') return;
    // Whoever follows it takes over the keyboard.
    const { focused } = this.state;
    this.page?.view.leave();
    this.page?.browser.keys.forget(this.page.window);
    this.#tell({ gone: 'closed', shown: false, focused, loading: false, audible: false }, 'gone');
  }

  /** The browser tells of it. */
  hear({ title = '', status, audible = false, favIconUrl }: TabFacts): void {
    if (this.state.gone) return;
    this.#tell({ title, audible, loading: status === 'loading', icons: favIconUrl ? [favIconUrl] : [] });
  }

  async #open(source: PageSource): Promise<OpenPage> {
    const { window, options } = this.parts;
    const opening = source();
    const attached = opening.then(({ browser, opened }) => Tab.attach(browser.pipe, opened.target));
    this.devtools.bind(attached);
    const { browser, opened } = await opening;
    const [session] = await Promise.all([Tab.attach(browser.pipe, opened.target), attached]);
    const view = new TabView(browser, opened.window, window(), (focused) => this.#tell({ focused }));
    await followPage(session, (change, what) => {
      // What had the keyboard before it had a page gives the page none of it.
      const isLate = what !== undefined && !this.#hasLoaded && this.state.focused && window().state.focused;
      if (isLate) void session.call('Page.bringToFront').catch(() => {});
      this.#hasLoaded ||= what !== undefined;
      this.#tell(change, what);
      // Each site has a size of its own to the browser.
      if (what === 'navigated') this.setZoom(this.#zoom);
    });
    const page = { ...opened, browser, session, finder: new TextFinder(session), view };
    if (this.state.gone === 'closed') return page;
    const ask = (asks: boolean) => {
      this.#asks = asks;
      this.#setStand(this.#stand);
    };
    session.on('Page.javascriptDialogOpening', () => ask(true));
    session.on('Page.javascriptDialogClosed', () => ask(false));
    session.on('Page.frameRequestedNavigation', ({ url }) => {
      // A letter opens the person's mail program at once.
      if (!isWebsite(asText(url)) && !/^mailto:/i.test(asText(url))) void this.#followQuestion(session).catch(() => {});
    });
    browser.keys.watch(opened.window, (key) => options.onKey(this, key));
    void browser.pipe.ended.then(() => this.#browserEnded());
    this.page = page;
    this.#setStand(this.#stand);
    this.hearSignIn();
    return page;
  }

  /** Nothing tells of the browser's question but that the page has lost the keyboard to it. */
  async #followQuestion(session: Tab): Promise<void> {
    const set = (asks: boolean) => {
      if (asks === this.#asksForProgram) return;
      this.#asksForProgram = asks;
      this.#setStand(this.#stand);
    };
    try {
      for (let looks = 0; looks < looksForQuestion || this.#asksForProgram; looks++) {
        await delay(lookMs, undefined, { ref: false });
        const { result } = await session.call('Runtime.evaluate', { expression: 'document.hasFocus()' });
        // The other program may have it by now.
        const isHere = this.state.focused && this.parts.window().state.focused;
        set(isHere && asObject(result).value === false);
      }
    } finally {
      set(false);
    }
  }

  #browserEnded(): void {
    this.page?.view.leave();
    this.page = undefined;
    if (this.state.gone === 'closed') return;
    this.#tell({ gone: 'crashed', shown: false, focused: false, loading: false, audible: false }, 'gone');
  }

  /** Its browser has ended, and the page with it. */
  #revive(): void {
    if (this.state.gone !== 'crashed' || this.page) return;
    this.#opening = this.#open(this.parts.another);
    this.#opening.catch(() => this.#browserEnded());
    if (this.#muted) this.setMuted(true);
  }

  #setStand(where: Stand): void {
    this.#stand = where;
    const needed = this.#asks ? dialogWidths.page : this.#asksForProgram ? dialogWidths.program : 0;
    this.page?.view.stand(withRoomToAsk(where, needed));
  }

  async #applyMuted({ browser, id }: OpenPage): Promise<void> {
    await browser.ask('tabs.update', id, { muted: this.#muted });
  }

  async #applyZoom({ browser, id }: OpenPage): Promise<void> {
    await browser.ask('tabs.setZoomSettings', id, { mode: 'automatic', scope: 'per-tab' });
    await browser.ask('tabs.setZoom', id, this.#zoom);
  }

  async #readZoom({ browser, id }: OpenPage): Promise<void> {
    const zoom = Number(await browser.ask('tabs.getZoom', id));
    if (!(zoom > 0) || Math.abs(zoom - this.#zoom) < 0.01) return;
    this.#zoom = zoom;
    this.parts.options.onZoom?.(this, zoom);
  }

  /** A page that is gone meanwhile needs nothing done. */
  #do(step: (page: OpenPage) => Promise<unknown>): void {
    void this.#opening.then(step).catch(() => {});
  }

  #tell(change: Partial<WebTabState>, what: WebTabChange = 'state'): void {
    const before = this.state;
    this.state = { ...before, ...change };
    if (what === 'state' && JSON.stringify(before) === JSON.stringify(this.state)) return;
    for (const listener of [...this.#listeners]) listener(what);
  }
}
