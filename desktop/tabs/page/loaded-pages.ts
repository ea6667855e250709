import { throwUnavailable } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { KeptWebsite } from '../../../common/records/side-tabs.ts';
import { cleanAddress } from '../../../common/redaction/clean-address.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { ShellWindow } from '../../platform/shell.ts';
import type { WebPlace, WebTab, WebTabs } from '../../platform/web-tabs.ts';
import type { Shade } from '../../window/title-bar.ts';
import type { BrowserHistory } from '../past/browser-history.ts';
import type { SiteZoom } from '../past/site-zoom.ts';
import { OpenPage, type PageFollower } from './open-page.ts';
import { type WayOut, type WaysThat, waysOut } from './ways-out.ts';

interface Parts {
  history: BrowserHistory;
  zoom: SiteZoom;
  follower: PageFollower;
  /** Which page a tab has; none once it is unloaded. */
  onPage(id: string, tab: WebTab | undefined): void;
  /** Somebody on another device looks at it, or it still saves a file. */
  isNeeded(id: string): boolean;
  /** Loading its address would not bring back what is there. */
  isOnlyCopy(id: string): boolean;
  /** The site would ask before the person leaves it. */
  holdsUnsent(id: string): Promise<boolean>;
  clock?: Clock;
  timers?: Timers;
}

type MayLoad = Parameters<WebTabs['holdDocuments']>[0];

const agentMs = 10 * minuteMs;
const hiddenMs = 2 * hourMs;
const mostLeft = 1000;
/** Out of sight, pages are as on most people's desks: in a narrow one, menus are missing. */
const deskSize = { width: 1280, height: 800 };

/** The websites whose pages are loaded, and where these stand. All others are addresses, which cost nothing. */
export class LoadedPages {
  readonly #clock: Clock;
  readonly #timers: Timers;
  readonly #pages = new Map<string, OpenPage>();
  /** By space. The app's page may ask for one that it has not opened yet. */
  readonly #shown = new Map<string, { id: string; at: WebPlace }>();
  readonly #lastShown = new Map<string, string>();
  /** The next website in sight gets the keyboard: the person asked for it, or the last one that had it made way. */
  #owesKeys = false;
  /** It was given the keyboard, which has yet to reach it. */
  #heir?: OpenPage;
  readonly #hiddenSince = new Map<string, number>();
  /** When their site last said that something is not sent. It is not asked all the time. */
  readonly #heldAt = new WeakMap<OpenPage, number>();
  /** Where pages were as they were unloaded. What is stored of an address may not sign anybody in. */
  readonly #left = new Map<string, string>();
  #browser?: WebTabs;
  #mayLoad?: MayLoad;
  #shade: Shade = 'light';
  #sweep?: unknown;

  constructor(private readonly parts: Parts) {
    this.#clock = parts.clock ?? systemClock;
    this.#timers = parts.timers ?? unrefTimers;
  }

  /** What outlived its window comes into this one. */
  attach(window: ShellWindow, openTabs: () => WebTabs): void {
    if (this.#browser) {
      this.#browser.moveTo(window);
      return;
    }
    this.#browser = openTabs();
    if (this.#mayLoad) void this.#browser.holdDocuments(this.#mayLoad).catch(() => {});
  }

  setShade(shade: Shade): void {
    if (shade === this.#shade) return;
    this.#shade = shade;
    for (const page of this.#pages.values()) page.setShade(shade);
  }

  /** Also in the windows to come. */
  async holdDocuments(mayLoad?: MayLoad): Promise<void> {
    this.#mayLoad = mayLoad;
    await this.#browser?.holdDocuments(mayLoad);
  }

  async forgetPast(): Promise<void> {
    if (!this.#browser) throwUnavailable('The window is closed.');
    await this.#browser.forgetPast();
  }

  /** Those that may not go this way yet. */
  async held(way: WayOut, pages = [...this.#pages.values()]): Promise<OpenPage[]> {
    const verdict = waysOut[way];
    if (verdict === 'lost') return [];
    const isHeld = async (page: OpenPage) => {
      if (verdict === 'rests' && this.#isUsed(page)) return true;
      if (verdict === 'asks of all' && this.#isOnlyCopy(page)) return true;
      const holds = page.isAlive && (await this.parts.holdsUnsent(page.id));
      if (holds) this.#heldAt.set(page, this.#clock.now());
      return holds;
    };
    const held = await Promise.all(pages.map(isHeld));
    return pages.filter((_, at) => held[at]);
  }

  /** The window is gone. Where it did not ask before, as in a crash, pages that somebody uses go on out of sight. */
  async detach(): Promise<void> {
    if ([...this.#pages.values()].some((page) => this.#isUsed(page))) return this.hideAll();
    const browser = this.#browser;
    this.#browser = undefined;
    this.#shown.clear();
    for (const id of [...this.#pages.keys()]) this.unload(id, 'page ended');
    await browser?.close();
  }

  get(id: string): OpenPage | undefined {
    return this.#pages.get(id);
  }

  /** All at once: their browser has crashed or was ended. */
  get hasEnded(): boolean {
    return [...this.#pages.values()].every((page) => page.hasEnded);
  }

  /** The website that gets what the person types. */
  get #holder(): OpenPage | undefined {
    return this.#heir ?? [...this.#pages.values()].find(({ isAlive, tab }) => isAlive && tab.state.focused);
  }

  #giveKeys(page: OpenPage | undefined): void {
    page?.tab.focus();
    this.#heir = page?.tab.state.focused ? undefined : page;
  }

  idOf(tab: WebTab): string | undefined {
    return [...this.#pages.values()].find((page) => page.tab === tab)?.id;
  }

  /** Loads its address, unless its page is there. */
  wake(website: KeptWebsite): OpenPage | undefined {
    const isThere = this.#pages.get(website.id)?.hasEnded === false;
    const page = this.open(website);
    if (isThere || !website.url) return page;
    const left = this.#left.get(website.id);
    void page?.load(left !== undefined && cleanAddress(left) === website.url ? left : website.url);
    return page;
  }

  /** Its page as it is, or a blank one; nothing where there is no window. */
  open(website: KeptWebsite): OpenPage | undefined {
    const known = this.#pages.get(website.id);
    if (!this.#browser || known?.hasEnded === false) return known;
    this.unload(website.id, 'page ended');
    return this.#add(website, this.#browser.open());
  }

  adopt(website: KeptWebsite, tab: WebTab, opener: string): void {
    this.#add(website, tab, opener);
  }

  /**
   * Who has the keyboard is decided here and in `turnTo` alone. The person's typing is never moved: one website follows the
   * other, and `isWriting` says that they are in a field of the app's page by now, which keeps it.
   */
  show(space: string, id: string, at: WebPlace, isWriting = false): void {
    const holder = this.#holder;
    const takesKeys = this.#owesKeys || (holder !== undefined && holder.id !== id);
    this.#shown.set(space, { id, at });
    this.#lastShown.set(space, id);
    this.arrange();
    const page = this.#pages.get(id);
    if (page?.error !== undefined) return;
    this.#owesKeys = false;
    if (takesKeys && !isWriting) this.#giveKeys(page);
  }

  hide(id: string): void {
    const hadKeys = this.#holder?.id === id;
    if (this.#heir?.id === id) this.#heir = undefined;
    for (const [space, shown] of this.#shown) if (shown.id === id) this.#shown.delete(space);
    this.arrange();
    if (!hadKeys) return;
    // That of another space may be there already.
    const [next] = this.inSight();
    if (next) this.#giveKeys(next.page);
    else this.#owesKeys = true;
  }

  /** The person opened it, or goes back to it: it gets the keyboard, as soon as it is in sight. */
  turnTo(id: string): void {
    if (this.isShown(id)) this.#giveKeys(this.#pages.get(id));
    else this.#owesKeys = true;
  }

  /** A menu over the page gets the keyboard until the page is shown again. */
  lendKeys(id: string): void {
    if (this.isShown(id)) this.#owesKeys = true;
  }

  /** The page has closed by itself. If another one opened it, that stands there again. */
  giveWay(id: string, opener = ''): void {
    const page = this.#pages.get(id);
    this.#owesKeys ||= page !== undefined && (page === this.#heir || page.tab.state.focused);
    if (page === this.#heir) this.#heir = undefined;
    for (const [space, shown] of this.#shown) {
      if (shown.id === id && this.#pages.get(opener)?.isAlive) this.show(space, opener, shown.at);
    }
  }

  hideAll(): void {
    this.#shown.clear();
    this.arrange();
  }

  /** With their places in the window. */
  inSight(): { page: OpenPage; at: WebPlace }[] {
    return [...this.#shown.values()].flatMap(({ id, at }) => {
      const page = this.#pages.get(id);
      return page?.isAlive && page.error === undefined ? { page, at } : [];
    });
  }

  shownIn(space: string): string | undefined {
    return this.#shown.get(space)?.id;
  }

  lastShownIn(space: string): string | undefined {
    return this.#lastShown.get(space);
  }

  isShown(id: string): boolean {
    return [...this.#shown.values()].some((shown) => shown.id === id);
  }

  /** An agent works in it, so it paints unseen. */
  use(page: OpenPage): void {
    page.usedAt = this.#clock.now();
    this.arrange();
  }

  /** The shown ones come first: something always stands where the other one was. */
  arrange(): void {
    const shown = new Map([...this.#shown.values()].map(({ id, at }) => [id, at]));
    const pages = [...this.#pages.values()];
    for (const page of pages) {
      const at = shown.get(page.id);
      if (at && page.error === undefined) page.stand({ at });
    }
    for (const page of pages) {
      if (shown.has(page.id)) this.#hiddenSince.delete(page.id);
      else if (!this.#hiddenSince.has(page.id)) this.#hiddenSince.set(page.id, this.#clock.now());
      if (!shown.has(page.id) || page.error !== undefined) {
        const paints = this.#isAtWork(page);
        page.stand({ paints, size: page.viewerSize ?? (paints ? deskSize : undefined) });
      }
    }
    if (pages.length > 0) this.#sweep ??= this.#timers.set(() => this.#rest(), minuteMs);
  }

  /** Only ways that ask nobody lead here at once. */
  unload(id: string, _way: WaysThat<'lost'>): void {
    this.#unload(id);
  }

  /** The PC runs short of memory. Gives how many pages went. */
  relieve(): Promise<number> {
    return this.#giveBack('memory is short', [...this.#pages.values()]);
  }

  async #giveBack(way: WaysThat<'rests'>, pages: OpenPage[]): Promise<number> {
    const idle = pages.filter((page) => this.#isIdle(page));
    const held = await this.held(way, idle);
    // The person may have turned to one meanwhile.
    const free = idle.filter((page) => !held.includes(page) && this.#pages.get(page.id) === page && this.#isIdle(page));
    for (const { id } of free) this.#unload(id);
    return free.length;
  }

  #unload(id: string): void {
    const page = this.#pages.get(id);
    if (!page) return;
    this.#pages.delete(id);
    if (page === this.#heir) this.#heir = undefined;
    this.#hiddenSince.delete(id);
    this.#left.set(id, page.tab.state.url);
    keepNewest(this.#left, mostLeft);
    page.leave();
    this.parts.onPage(id, undefined);
  }

  #add(website: KeptWebsite, tab: WebTab, opener?: string): OpenPage {
    const { zoom, history, onPage } = this.parts;
    const follower: PageFollower = { ...this.parts.follower, onChange: (changed) => this.#follow(changed) };
    const page = new OpenPage(website.id, tab, { zoom, history, isAgents: website.by !== undefined, follower, opener });
    this.#pages.set(website.id, page);
    page.setShade(this.#shade);
    onPage(website.id, tab);
    this.arrange();
    return page;
  }

  #follow(page: OpenPage): void {
    if (page === this.#heir && (page.tab.state.focused || !page.isAlive)) this.#heir = undefined;
    this.parts.follower.onChange(page);
  }

  #isAtWork(page: OpenPage): boolean {
    return this.parts.isNeeded(page.id) || (page.usedAt > 0 && this.#clock.now() - page.usedAt < agentMs);
  }

  #isOnlyCopy(page: OpenPage): boolean {
    return page.isAlive && (page.isSelfMade || this.parts.isOnlyCopy(page.id));
  }

  #isUsed(page: OpenPage): boolean {
    const heldAt = this.#heldAt.get(page);
    const isHeld = heldAt !== undefined && this.#clock.now() - heldAt < hiddenMs;
    return isHeld || this.#isAtWork(page) || this.#isOnlyCopy(page);
  }

  #isIdle(page: OpenPage): boolean {
    return !this.isShown(page.id) && !page.isBusy && !this.#isUsed(page);
  }

  #rest(): void {
    this.#sweep = undefined;
    const now = this.#clock.now();
    const isOld = ({ id }: OpenPage) => now - (this.#hiddenSince.get(id) ?? now) >= hiddenMs;
    const old = [...this.#pages.values()].filter((page) => isOld(page) && this.#isIdle(page));
    void this.#giveBack('nobody looks', old).finally(() => this.arrange());
  }
}
