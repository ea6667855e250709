import { asObject } from '../../../../common/json.ts';
import { LateDevtools } from '../../chromium/late-devtools.ts';
import { Tab } from '../../chromium/tab.ts';
import type { Rectangle } from '../../shell.ts';
import type { WebTab, WebTabChange, WebTabState } from '../../web-tabs.ts';
import type { LinuxWindow } from '../linux-window.ts';
import { followPage, isWebsite } from './follow-page.ts';
import { type Stand, TabView } from './tab-view.ts';
import type { PageWindow, TabFacts, TabsBrowser } from './tabs-browser.ts';

interface OpenPage extends PageWindow {
  browser: TabsBrowser;
  page: Tab;
  view: TabView;
}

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
  readonly #listeners = new Set<(what: WebTabChange) => void>();
  #page: Promise<OpenPage>;
  #now?: OpenPage;
  #stand: Stand = { paints: false };
  #zoom = 1;
  #muted = false;

  constructor(
    private readonly frame: LinuxWindow,
    /** For a page that crashed along with its browser. */
    private readonly another: PageSource,
    first = another,
  ) {
    this.#page = this.#open(first);
  }

  /** What the browser calls this tab. */
  get id(): number | undefined {
    return this.#now?.id;
  }

  get target(): string | undefined {
    return this.#now?.target;
  }

  onChange(listener: (what: WebTabChange) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async load(url: string): Promise<void> {
    if (!isWebsite(url)) throw new Error('Only websites open here.');
    this.#revive();
    this.#tell({ url, loading: true });
    const { page } = await this.#page;
    const { errorText } = await page.call('Page.navigate', { url });
    // A download, or another address that was asked for meanwhile.
    if (errorText && errorText !== 'net::ERR_ABORTED') throw new Error(String(errorText));
  }

  reload(hard = false): void {
    if (this.#revive()) void this.load(this.state.url).catch(() => {});
    else this.#do(({ page }) => page.call('Page.reload', { ignoreCache: hard }));
  }

  stop(): void {
    this.#do(({ page }) => page.call('Page.stopLoading'));
  }

  go(by: 1 | -1): void {
    this.#do(async ({ page }) => {
      const { currentIndex, entries } = await page.call('Page.getNavigationHistory');
      const entry = (entries as { id: number }[])[Number(currentIndex) + by];
      if (entry) await page.call('Page.navigateToHistoryEntry', { entryId: entry.id });
    });
  }

  place(at: Rectangle): void {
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

  setMuted(muted: boolean): void {
    this.#muted = muted;
    this.#do((page) => this.#applyMuted(page));
  }

  async find(): Promise<{ matches: number; active: number }> {
    throw new Error('Finding text in a page is not built yet.');
  }

  stopFind(): void {}

  async capture(): Promise<{ jpeg: Uint8Array; width: number; height: number }> {
    const { page } = await this.#page;
    const [{ data }, { cssVisualViewport }] = await Promise.all([
      page.call('Page.captureScreenshot', { format: 'jpeg', quality: 80 }),
      page.call('Page.getLayoutMetrics'),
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
      const { targetId } = await browser.pipe.call('Target.getDevToolsTarget', { targetId: target });
      if (targetId) await browser.pipe.call('Target.closeTarget', { targetId });
      else await browser.pipe.call('Target.openDevTools', { targetId: target });
      this.#tell({ developerTools: !targetId });
    });
  }

  close(): void {
    this.#do(({ browser, target }) => browser.pipe.call('Target.closeTarget', { targetId: target }));
    this.hasClosed();
  }

  /** By itself, or by `close`. */
  hasClosed(): void {
    if (this.state.gone === 'closed') return;
    this.#tell({ gone: 'closed', shown: false, focused: false, loading: false, audible: false }, 'gone');
  }

  /** The browser tells of it. */
  hear({ title = '', status, audible = false, favIconUrl }: TabFacts): void {
    if (this.state.gone) return;
    this.#tell({ title, audible, loading: status === 'loading', icons: favIconUrl ? [favIconUrl] : [] });
  }

  async #open(source: PageSource): Promise<OpenPage> {
    const opening = source();
    const attached = opening.then(({ browser, opened }) => Tab.attach(browser.pipe, opened.target));
    this.devtools.bind(attached);
    const { browser, opened } = await opening;
    const [page] = await Promise.all([Tab.attach(browser.pipe, opened.target), attached]);
    const view = new TabView(browser, opened.window, this.frame, (focused) => this.#tell({ focused }));
    const open = { ...opened, browser, page, view };
    await followPage(page, (change, what) => this.#tell(change, what));
    void browser.pipe.ended.then(() => this.#browserEnded());
    view.stand(this.#stand);
    this.#now = open;
    return open;
  }

  #browserEnded(): void {
    this.#now = undefined;
    if (this.state.gone === 'closed') return;
    this.#tell({ gone: 'crashed', shown: false, focused: false, loading: false, audible: false }, 'gone');
  }

  /** Gives whether the page had to begin anew. */
  #revive(): boolean {
    if (this.state.gone !== 'crashed' || this.#now) return false;
    this.#page = this.#open(this.another);
    if (this.#muted) this.setMuted(true);
    return true;
  }

  #setStand(where: Stand): void {
    this.#stand = where;
    this.#now?.view.stand(where);
  }

  async #applyMuted({ browser, id }: OpenPage): Promise<void> {
    await browser.ask('tabs.update', id, { muted: this.#muted });
  }

  async #applyZoom({ browser, id }: OpenPage): Promise<void> {
    await browser.ask('tabs.setZoomSettings', id, { mode: 'automatic', scope: 'per-tab' });
    await browser.ask('tabs.setZoom', id, this.#zoom);
  }

  /** A page that is gone meanwhile needs nothing done. */
  #do(step: (page: OpenPage) => Promise<unknown>): void {
    void this.#page.then(step).catch(() => {});
  }

  #tell(change: Partial<WebTabState>, what: WebTabChange = 'state'): void {
    const before = this.state;
    this.state = { ...before, ...change };
    if (what === 'state' && JSON.stringify(before) === JSON.stringify(this.state)) return;
    for (const listener of [...this.#listeners]) listener(what);
  }
}
