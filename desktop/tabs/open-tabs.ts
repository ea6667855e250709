import { randomUUID } from 'node:crypto';
import type { WebDownloadRecord, WebTabRecord } from '../../common/desktop/web-tab-record.ts';
import { OstrelError } from '../../common/errors.ts';
import { asText, type JsonObject } from '../../common/json.ts';
import { GLOBAL_SPACE, type KeptWebsite } from '../../common/records/side-tabs.ts';
import { cleanAddress } from '../../common/redaction/clean-address.ts';
import type { Clock } from '../../common/time/clock.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import { webUrl } from '../../common/web-address.ts';
import type { WebPlace, WebTab, WebTabsOptions } from '../platform/web-tabs.ts';
import type { RuntimeClient } from '../runtime/runtime-client.ts';
import type { Downloads } from './downloads.ts';
import { KeptWebsites, type OthersChange } from './kept-websites.ts';
import { LoadedPages } from './page/loaded-pages.ts';
import type { OpenPage } from './page/open-page.ts';
import type { WaysThat } from './page/ways-out.ts';
import type { BrowserHistory } from './past/browser-history.ts';
import type { SiteZoom } from './past/site-zoom.ts';
import type { TabWorkers } from './person-tabs.ts';

interface Parts {
  rpc: Pick<RuntimeClient, 'call' | 'on' | 'subscribe' | 'connected'>;
  history: BrowserHistory;
  zoom: SiteZoom;
  downloads: Downloads;
  workers(): TabWorkers | undefined;
  onChange(): void;
  /** A page of this tab wanted to open another one, for which there is no room. */
  onFull(id: string): void;
  clock?: Clock;
  timers?: Timers;
}

interface Opening {
  id: string;
  space: string;
  /** Every window is to show it. */
  front: boolean;
  by: JsonObject;
}

interface Prepared {
  id: string;
  address: string;
  /** Missing while there is no window. */
  page?: OpenPage;
}

const maxInSpace = 30;
/** The end of the whole browser closes all pages, one after another. */
const endMs = 300;

/** The websites that are open in the window, whether their pages are loaded or not. */
export class OpenTabs {
  readonly kept: KeptWebsites;
  readonly pages: LoadedPages;
  readonly marks = new TabMarks();
  /** Shown by the app's page before they were heard of. */
  readonly #awaited = new Map<string, { at: WebPlace; isWriting: boolean }>();
  /** Their pages have closed by themselves. Loaded again, one that was there for a file would save it twice. */
  readonly #leaving = new Set<string>();

  constructor(private readonly parts: Parts) {
    const { rpc, history, zoom, downloads, workers, onChange, clock, timers } = parts;
    this.kept = new KeptWebsites({ rpc, timers, onChange: (change) => this.#follow(change) });
    this.pages = new LoadedPages({
      history,
      zoom,
      clock,
      timers,
      follower: { onChange, onMove: (page) => this.#moved(page), onClosed: (page) => this.#closedItself(page) },
      onPage: (id, tab) => workers()?.tab(id, tab),
      isNeeded: (id) => downloads.isSaving(id) || workers()?.watched(id) === true,
      isOnlyCopy: (id) => workers()?.isOnlyCopy(id) ?? true,
      holdsUnsent: async (id) => workers()?.holdsUnsent(id) ?? false,
    });
  }

  records(): WebTabRecord[] {
    return this.kept.list().map((website) => this.#record(website));
  }

  /** The page of a tab, loaded if need be. */
  page(id: string): OpenPage | undefined {
    const website = this.kept.get(id);
    return website && this.#wake(website);
  }

  /** In the tab of that id, which is made when there is none. */
  open(typed: string, opening: Partial<Opening> = {}): void {
    const { page, address } = this.prepare(typed, opening);
    void page?.load(address);
  }

  /** The tab with its page, which is still to load the address. */
  prepare(typed: string, { id = newId(), space = GLOBAL_SPACE, front = false, by }: Partial<Opening>): Prepared {
    const address = new URL(webUrl(typed)).href;
    const known = this.kept.get(id);
    if (!known && this.#isFull(space)) throw tooMany();
    const website = known ?? { id, space, url: cleanAddress(address) ?? '', ...(by && { by }) };
    this.kept.open(website, front);
    const page = this.pages.open(website);
    this.#showAwaited(website);
    return { id, address, page };
  }

  async show(id: string, at: WebPlace, isWriting = false): Promise<void> {
    this.#awaited.set(id, { at, isWriting });
    if (!this.kept.get(id)) await this.kept.refresh();
    const website = this.kept.get(id);
    if (website) this.#showAwaited(website);
  }

  hide(id: string): void {
    this.#awaited.delete(id);
    this.pages.hide(id);
  }

  close(id: string, way: WaysThat<'lost'>): void {
    const website = this.kept.get(id);
    if (!website) return;
    this.kept.close(id);
    this.#forget(website, way);
  }

  /** Closes it as the person does, who may have written there what the site asks about. */
  async leave(id: string): Promise<void> {
    if ((await this.pages.get(id)?.tab.leave()) !== false) this.close(id, 'tab closed');
  }

  reopen(space: string): void {
    if (this.#isFull(space)) throw tooMany();
    const closed = this.parts.history.takeClosed(space);
    if (closed) this.open(closed.url, { space, front: true });
  }

  /** A page has opened another one. */
  readonly popUp: WebTabsOptions['onPopUp'] = (tab, { opener, url, asked }) => {
    const openerId = this.pages.idOf(opener);
    const from = this.kept.get(openerId ?? '');
    if (!from) return tab.close();
    if (this.#isFull(from.space)) return this.#refuse(tab, from.id);
    const front = asked !== 'behind' && this.pages.isShown(from.id);
    const { space, by } = from;
    const website = { id: newId(), space, url: cleanAddress(url) ?? '', ...(by && { by }) };
    this.marks.opened(website.id, { behind: !front });
    this.kept.open(website, front);
    this.pages.adopt(website, tab, from.id);
    this.parts.onChange();
  };

  /** Once it has loaded, or asks for a sign-in first: it may do no more than save a file, which needs no tab. */
  #refuse(tab: WebTab, opener: string): void {
    const stop = tab.onChange((what) => {
      if (what === 'state' && !tab.state.signIn) return;
      stop();
      if (what === 'gone') return;
      tab.close();
      this.parts.onFull(opener);
    });
  }

  download(id: string): WebDownloadRecord | undefined {
    return this.parts.downloads.of(id).download;
  }

  #record(website: KeptWebsite): WebTabRecord {
    const { id, space, url, by } = website;
    const title = this.parts.history.titleOf(url);
    const unloaded = { url, title, loading: false, back: false, forward: false, restored: true as const };
    const { id: agentId, name, chatId } = by ?? {};
    const opener = { agentId: asText(agentId), agentName: asText(name), ...(chatId ? { chatId: asText(chatId) } : {}) };
    const typedAt = this.parts.workers()?.writtenAt(id);
    return {
      id,
      space,
      ...(this.pages.get(id)?.record() ?? unloaded),
      ...(typedAt && { typedAt }),
      ...this.parts.downloads.of(id),
      ...this.marks.record(id),
      ...(by && { opener }),
    };
  }

  #wake(website: KeptWebsite): OpenPage | undefined {
    return this.#leaving.has(website.id) ? undefined : this.pages.wake(website);
  }

  #showAwaited(website: KeptWebsite): void {
    const awaited = this.#awaited.get(website.id);
    if (!awaited || !this.#wake(website)) return;
    this.#awaited.delete(website.id);
    this.marks.seen(website.id);
    this.pages.show(website.space, website.id, awaited.at, awaited.isWriting);
  }

  #moved({ id, tab }: OpenPage): void {
    const url = cleanAddress(tab.state.url);
    if (url) this.kept.move(id, url);
  }

  /**
   * Only a page that another one opened closes its tab by itself, and then the opener is seen again. When all pages go, the
   * browser has ended, and no tab is to be lost with it.
   */
  #closedItself({ id, opener }: OpenPage): void {
    // It tells of each change, and makes way by some.
    if (this.#leaving.has(id)) return;
    if (!opener) {
      this.pages.giveWay(id);
      return;
    }
    const { timers = unrefTimers } = this.parts;
    const wasShown = this.pages.isShown(id);
    this.#leaving.add(id);
    this.pages.giveWay(id, opener);
    timers.set(() => {
      this.#leaving.delete(id);
      const website = this.kept.get(id);
      if (!website) return;
      if (this.pages.hasEnded) return this.#showAwaited(website);
      this.parts.downloads.passOn(id, opener);
      // The app's page may have come to show it only when it was gone.
      const isInFront = wasShown || this.#awaited.has(id);
      this.close(id, 'page ended');
      const from = this.kept.get(opener);
      if (from && isInFront) this.kept.open(from, true);
    }, endMs);
  }

  #follow({ opened, moved, closed }: OthersChange): void {
    for (const website of closed) this.#forget(website, 'tab closed elsewhere');
    for (const { id, url } of moved) void this.pages.get(id)?.load(url);
    for (const website of opened) this.#showAwaited(website);
    this.parts.onChange();
  }

  #forget({ id, space, url }: KeptWebsite, way: WaysThat<'lost'>): void {
    const { history, downloads, onChange } = this.parts;
    history.noteClosed({ url: this.pages.get(id)?.tab.state.url || url, space });
    this.hide(id);
    this.pages.unload(id, way);
    this.marks.forget(id);
    downloads.forget(id);
    onChange();
  }

  #isFull(space: string): boolean {
    return this.kept.list().filter((website) => website.space === space).length >= maxInSpace;
  }
}

function tooMany(): OstrelError {
  return new OstrelError('conflict', 'Close a browser tab before opening another.');
}

function newId(): string {
  return `web-${randomUUID()}`;
}

/** A tab whose page the agent's next one replaces. */
export interface Preview {
  agent: string;
  part?: string;
  at: number;
}

/** What is known of tabs only while the app runs. */
class TabMarks {
  /** By tab. */
  readonly #previews = new Map<string, Preview>();
  readonly #behind = new Set<string>();

  opened(id: string, { behind }: { behind: boolean }): void {
    if (behind) this.#behind.add(id);
  }

  preview(id: string, preview: Preview): void {
    this.#previews.set(id, preview);
  }

  record(id: string): Pick<WebTabRecord, 'transient' | 'background'> {
    return {
      ...(this.#previews.has(id) && { transient: true as const }),
      ...(this.#behind.has(id) && { background: true as const }),
    };
  }

  previewsOf(agent: string): [id: string, preview: Preview][] {
    return [...this.#previews].filter(([, preview]) => preview.agent === agent);
  }

  /** It is to stay, and is no preview any more. */
  keep(id: string): void {
    this.#previews.delete(id);
  }

  seen(id: string): void {
    this.#behind.delete(id);
  }

  forget(id: string): void {
    this.keep(id);
    this.seen(id);
  }
}
