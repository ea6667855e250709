import { join } from 'node:path';
import type {
  HistoryEntry,
  WebTabCommand,
  WebTabKey,
  WebTabPicture,
  WebTabRecord,
} from '../../common/desktop/web-tab-record.ts';
import { throwBadRequest, throwUnavailable } from '../../common/errors.ts';
import { asNumber, asObject, asText, isPlainObject, type JsonObject } from '../../common/json.ts';
import { isSpaceKey, isWebTabId } from '../../common/records/side-tabs.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import type { Clock } from '../../common/time/clock.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import { waitAtMost } from '../../common/time/wait-at-most.ts';
import { hostOf } from '../../common/web-address.ts';
import type { Rectangle, Shell, ShellWindow } from '../platform/shell.ts';
import type { WebTabs } from '../platform/web-tabs.ts';
import type { RuntimeClient } from '../runtime/runtime-client.ts';
import type { Shade } from '../window/title-bar.ts';
import { AgentsTabs } from './agents-tabs.ts';
import { Downloads } from './downloads.ts';
import { TabKeys } from './keys/tab-keys.ts';
import { OpenTabs } from './open-tabs.ts';
import type { OpenPage } from './page/open-page.ts';
import { steerPage } from './page/steer-page.ts';
import { type WayOut, waysOut } from './page/ways-out.ts';
import { BrowserHistory } from './past/browser-history.ts';
import { SiteZoom } from './past/site-zoom.ts';
import type { PersonTabs, TabWorkers } from './person-tabs.ts';

interface Parts {
  /** The company's data folder. */
  data: string;
  /** The person's own. */
  downloads?: string;
  rpc: Pick<RuntimeClient, 'call' | 'on' | 'subscribe' | 'connected'>;
  openTabs: NonNullable<Shell['webTabs']>;
  platform: NodeJS.Platform;
  /** To the app's page. */
  send(channel: string, value: unknown): void;
  reveal(path: string): Promise<void>;
  workers(): TabWorkers | undefined;
  log(line: string): void;
  clock?: Clock;
  timers?: Timers;
}

const tellMs = 20;
const pictureMs = 2000;
/** Where the websites keep sign-ins, in the data folder. */
const profile = join('Partitions', 'websites');
/** What a closed tab still saves. */
const closedTab = '';
/** With these the person takes over a tab that an agent was bound in. */
const steering: string[] = ['open', 'back', 'forward', 'reload', 'hard-reload'];

/** The websites in the app's window, as its page steers them. */
export class WorkspaceBrowser {
  /** For agents, and for people on other devices. */
  readonly forOthers: PersonTabs;
  readonly #history: BrowserHistory;
  readonly #zoom: SiteZoom;
  readonly #downloads: Downloads;
  readonly #tabs: OpenTabs;
  readonly #keys: TabKeys;
  readonly #timers: Timers;
  #workspace?: string;
  #window?: ShellWindow;
  #isDue = false;

  constructor(private readonly parts: Parts) {
    const { data, downloads, rpc, log, reveal, workers, clock, timers = unrefTimers } = parts;
    this.#timers = timers;
    this.#history = new BrowserHistory(join(data, 'browser-history.json'), { log, clock, timers });
    this.#zoom = new SiteZoom(join(data, 'workspace-zoom.json'), { log, timers });
    const onChange = () => this.#tellSoon();
    this.#downloads = new Downloads({
      downloads,
      reveal,
      onChange,
      onEnd: (download) => parts.send('workspace-browser:download', download),
      log,
      workspace: () => this.#workspace,
      usedAt: (id) => workers()?.usedAt(id) ?? 0,
      isPersons: (id) => workers()?.isPersons(id) ?? true,
      siteOf: (id) => hostOf(this.#tabs.pages.get(id)?.tab.state.url ?? ''),
    });
    this.#tabs = new OpenTabs({
      rpc,
      workers,
      onChange,
      clock,
      timers,
      onFull: (id) => parts.send('workspace-browser:key', { id, action: 'full' } satisfies WebTabKey),
      history: this.#history,
      zoom: this.#zoom,
      downloads: this.#downloads,
    });
    this.forOthers = new AgentsTabs({
      tabs: this.#tabs,
      clock,
      onChange,
      usedAt: (id) => workers()?.usedAt(id) ?? 0,
      tell: (key) => parts.send('workspace-browser:key', key),
    });
    this.#keys = new TabKeys({
      isMac: parts.platform === 'darwin',
      send: parts.send,
      focusApp: () => this.#window?.focus(),
      lendKeys: (id) => this.#lendKeys(id),
      run: (command) => void this.command(command).catch(() => {}),
    });
  }

  /** At every start of the runtime. */
  async start(): Promise<void> {
    this.#workspace = (await this.parts.rpc.call('system.root')).workspace;
    await this.#tabs.kept.start();
  }

  /** Its page loads anew now and then, and shows what it needs again. */
  attach(window: ShellWindow): void {
    const { pages, popUp } = this.#tabs;
    this.#window = window;
    pages.attach(window, () =>
      this.parts.openTabs(window, {
        profile: join(this.parts.data, profile),
        onDownload: ({ tab, name, done }) =>
          this.#downloads.begin((tab && pages.idOf(tab)) ?? closedTab, { name, done }),
        onPopUp: popUp,
        onMenu: (tab, spot) => {
          const id = pages.idOf(tab);
          if (!id) return;
          this.#lendKeys(id);
          this.parts.send('workspace-browser:key', { id, action: 'menu', spot } satisfies WebTabKey);
        },
        onZoom: (tab, factor) => {
          pages.get(pages.idOf(tab) ?? '')?.controls.wasZoomed(factor);
          this.#tellSoon();
        },
        onKey: (tab, key) => {
          const id = pages.idOf(tab);
          return id !== undefined && this.#keys.press({ id, space: this.#tabs.kept.get(id)?.space, tab }, key);
        },
      }),
    );
    window.page.onLoad((what) => what === 'begun' && pages.hideAll());
    window.onChange((what) => {
      if (what !== 'destroyed') return;
      this.#window = undefined;
      void pages.detach().catch(() => {});
    });
  }

  async command(sent: unknown): Promise<WebTabRecord[]> {
    const command = readCommand(sent);
    if ('id' in command && steering.includes(command.action)) this.parts.workers()?.personUsed(command.id);
    await this.#run(command);
    return this.#tabs.records();
  }

  async capture(id: unknown): Promise<WebTabPicture> {
    const page = isWebTabId(id) ? this.#tabs.pages.get(id) : undefined;
    if (!page?.isAlive || page.error !== undefined) return throwUnavailable('Open the page first.');
    const { jpeg, width, height } = await inTime(page.tab.capture());
    if (jpeg.length === 0) throwUnavailable('This page cannot be captured right now.');
    const { url } = page.tab.state;
    const dataUrl = `data:image/jpeg;base64,${Buffer.from(jpeg).toString('base64')}`;
    return { id: page.id, url, host: hostOf(url), dataUrl, width, height };
  }

  /** Of each website in sight, as a PNG. */
  pictures(): Promise<{ png: Uint8Array; at: Rectangle }[]> {
    const take = async ({ page, at }: { page: OpenPage; at: Rectangle }) => {
      const { data } = await inTime(page.tab.devtools.call('Page.captureScreenshot', { format: 'png' }));
      return { png: Buffer.from(asText(data), 'base64'), at };
    };
    const parts = this.#tabs.pages.inSight().map((page) => take(page).catch(() => []));
    return Promise.all(parts).then((taken) => taken.flat());
  }

  async history(request: unknown): Promise<HistoryEntry[]> {
    const { clear, query, limit } = asObject(request);
    if (clear !== true) return this.#history.search(firstChars(asText(query), 200), asNumber(limit));
    await Promise.all([this.#history.clear(), this.#tabs.pages.forgetPast()]);
    return [];
  }

  holdDocuments: WebTabs['holdDocuments'] = (mayLoad) => this.#tabs.pages.holdDocuments(mayLoad);

  setShade(shade: Shade): void {
    this.#tabs.pages.setShade(shade);
  }

  /** Whether all pages may go. Where the person decides, `ask` says so, given the sites. */
  async mayGo(way: WayOut, ask?: (sites: string[]) => Promise<boolean>): Promise<boolean> {
    const held = await this.#tabs.pages.held(way);
    if (held.length === 0) return true;
    if (!waysOut[way].startsWith('asks') || !ask) return false;
    if (await ask([...new Set(held.map(({ tab }) => hostOf(tab.state.url)))])) return true;
    // They stay to go on writing.
    const [first] = held.map(({ id }) => this.#tabs.kept.get(id));
    if (first) {
      this.#tabs.kept.open(first, true);
      this.#tabs.pages.turnTo(first.id);
    }
    return false;
  }

  /** Unloads what nobody needs, and gives how many pages that were. */
  async relieve(): Promise<number> {
    const count = await this.#tabs.pages.relieve();
    if (count > 0) this.#tellSoon();
    return count;
  }

  /** Before the app ends. */
  flush(): void {
    void this.#tabs.kept.refresh();
    this.#history.flush();
    this.#zoom.flush();
  }

  async #run(command: WebTabCommand): Promise<void> {
    const tabs = this.#tabs;
    switch (command.action) {
      case 'list':
        return;
      case 'open': {
        tabs.marks.keep(command.id);
        tabs.open(command.url, command);
        return;
      }
      case 'reopen':
        return tabs.reopen(command.space);
      case 'show':
        return tabs.show(command.id, command.bounds, command.writing);
      case 'focus':
        return tabs.pages.turnTo(command.id);
      case 'hide':
        return tabs.hide(command.id);
      case 'close':
        return tabs.close(command.id, 'tab closed');
      case 'leave':
        return tabs.leave(command.id);
      case 'keep':
        return tabs.marks.keep(command.id);
      case 'reveal':
        return this.#downloads.reveal(command.file);
      case 'allow-downloads':
        return this.#downloads.allow(command.id);
      default: {
        const page = tabs.page(command.id);
        if (page) await steerPage(page, command, this.parts);
        this.#tellSoon();
      }
    }
  }

  #lendKeys(id: string): void {
    this.#tabs.pages.lendKeys(id);
    this.#window?.focus();
  }

  #tellSoon(): void {
    if (this.#isDue) return;
    this.#isDue = true;
    this.#timers.set(() => {
      this.#isDue = false;
      this.parts.send('workspace-browser:changed', this.#tabs.records());
    }, tellMs);
  }
}

/** A page that waits for an answer of the person gives no picture until then. */
async function inTime<Picture>(taking: Promise<Picture>): Promise<Picture> {
  if (!(await waitAtMost(pictureMs, taking))) throwUnavailable('This page cannot be captured right now.');
  return taking;
}

type Reader = (sent: JsonObject) => boolean;

const always = () => true;
/** These are of no tab. */
const tabless: WebTabCommand['action'][] = ['list', 'reopen', 'reveal'];
const isMaybe = (value: unknown) => value === undefined || typeof value === 'boolean';

const readers: Record<WebTabCommand['action'], Reader> = {
  list: always,
  hide: always,
  keep: always,
  close: always,
  leave: always,
  back: always,
  forward: always,
  reload: always,
  'hard-reload': always,
  stop: always,
  'allow-downloads': always,
  focus: always,
  'find-stop': always,
  mute: always,
  copy: always,
  paste: always,
  devtools: always,
  reopen: ({ space }) => isSpace(space),
  reveal: ({ file }) => Number.isInteger(file),
  open: ({ url, space }) =>
    (typeof url === 'string' || throwBadRequest('Enter a website address.')) && (space === undefined || isSpace(space)),
  show: ({ bounds, writing }) => isMaybe(writing) && (isPlace(bounds) || throwBadRequest('Invalid browser viewport.')),
  zoom: ({ step }) => step === 1 || step === -1 || step === 0,
  find: ({ text, next, forward }) => typeof text === 'string' && isMaybe(next) && isMaybe(forward),
  fill: ({ login, url }) => typeof login === 'string' && typeof url === 'string',
  'sign-in': ({ login }) => login === undefined || isLogin(login),
  pick: ({ on }) => typeof on === 'boolean',
};

function readCommand(sent: unknown): WebTabCommand {
  const refuse = () => throwBadRequest('Invalid browser command.');
  if (!isPlainObject(sent) || typeof sent.action !== 'string' || !Object.hasOwn(readers, sent.action)) return refuse();
  const action = sent.action as WebTabCommand['action'];
  if (!tabless.includes(action) && !isWebTabId(sent.id)) return refuse();
  return readers[action](sent) ? (sent as unknown as WebTabCommand) : refuse();
}

function isSpace(space: unknown): boolean {
  return (typeof space === 'string' && isSpaceKey(space)) || throwBadRequest('Invalid browser space.');
}

function isLogin(login: unknown): boolean {
  return isPlainObject(login) && typeof login.username === 'string' && typeof login.password === 'string';
}

function isPlace(bounds: unknown): boolean {
  if (!isPlainObject(bounds)) return false;
  const { x, y, width, height, cut = 0 } = bounds;
  return (
    [x, y, width, height, cut].every(Number.isFinite) && Number(width) >= 1 && Number(height) >= 1 && Number(cut) >= 0
  );
}
