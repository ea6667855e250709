import { asNumber, asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { keepNewest } from '../../../../common/keep-newest.ts';
import { tryParseUrl } from '../../../../common/web-hosts.ts';
import type { BrowserPipe } from '../../chromium/browser-pipe.ts';
import { freeProfile } from '../../chromium/free-profile.ts';
import { startChromium } from '../../chromium/start-chromium.ts';
import { systemLanguages } from '../../system-languages.ts';
import type { MenuPlace, SignIn, SignInQuestion } from '../../web-tabs.ts';
import { BrowserWindows } from '../../x11/browser-windows.ts';
import { Desk } from '../../x11/desk.ts';
import { ViewKeys } from '../../x11/view-keys.ts';
import { type HomeEvent, HomePage } from './home-page.ts';
import { settleProfile, writeHomePage } from './tabs-profile.ts';

/** On a busy PC. One that hangs gets a successor when the next tab opens. */
const startMs = 90_000;
const height = 600;
/** No two windows that wait to be found are of one width. All of them fit on a small screen. */
const widths = { least: 280, step: 4, count: 40 };

const mostAnswered = 100;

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
  /** The person turns the wheel for another size, which the page may refuse. */
  | { what: 'zoom'; id: number }
  /** A server asks for a sign-in, or does so no more. */
  | { what: 'sign-in'; id: number }
  | { what: 'menu'; id: number; place: MenuPlace };

interface Options {
  chromium: string;
  profile: string;
  display: string;
  env: NodeJS.ProcessEnv;
  /** Runs beside each website. */
  websiteScript: string;
  /** Nobody waits for it any more. */
  signal: AbortSignal;
}

/** The browser of the person's websites, each in a window to itself. */
export class TabsBrowser {
  readonly #listeners = new Set<(event: TabEvent) => void>();
  /** Of this process, not yet told of. */
  readonly #opening = new Set<Promise<PageWindow>>();
  readonly #own = new Set<number>();
  readonly signIns = new SignIns((request, signIn) => void this.home.answerSignIn(request, signIn).catch(() => {}));
  #opened = 0;

  static async start({ chromium, profile, display, env, websiteScript, signal }: Options): Promise<TabsBrowser> {
    const desk = await Desk.connect(display);
    const windows = new BrowserWindows(desk, () => pipe.pid);
    await Promise.all([desk.settled(), freeProfile(profile)]);
    settleProfile(profile);
    const args = [
      '--ozone-platform=x11',
      '--enable-unsafe-extension-debugging',
      '--hide-crash-restore-bubble',
      // A person browses here, whom sites would otherwise take for a robot. What it warns of stands only in our own page.
      '--disable-blink-features=AutomationControlled',
      // The app's own addresses are names that nobody can own. Whatever a network makes of them, no website learns it.
      '--host-resolver-rules=MAP *.invalid ~NOTFOUND',
      // By itself the browser asks only for languages that its own menus can be shown in.
      `--accept-lang=${withoutCountries(systemLanguages(env)).join()}`,
      'about:blank',
    ];
    signal.throwIfAborted();
    const pipe = startChromium({ program: chromium, profile, env, args, showsWebsites: true });
    const stop = AbortSignal.any([signal, AbortSignal.timeout(startMs)]);
    const giveUp = () => void pipe.close();
    stop.addEventListener('abort', giveUp);
    const died = pipe.ended.then(() => Promise.reject(new Error('The browser ended as it started.')));
    // Nobody has opened a tab yet.
    let hear: HomeEvent = () => {};
    const home = HomePage.open(pipe, writeHomePage(profile, websiteScript), (name, args) => hear(name, args));
    try {
      const parts = await Promise.race([Promise.all([home, ViewKeys.open(desk)]), died]);
      const browser = new TabsBrowser(desk, windows, pipe, ...parts);
      await pipe.call('Target.setDiscoverTargets', { discover: true });
      hear = (name, args) => browser.#hear(name, args);
      return browser;
    } catch (error) {
      windows.stop();
      await pipe.close();
      desk.close();
      throw error;
    } finally {
      stop.removeEventListener('abort', giveUp);
    }
  }

  private constructor(
    readonly desk: Desk,
    readonly windows: BrowserWindows,
    readonly pipe: BrowserPipe,
    readonly home: HomePage,
    readonly keys: ViewKeys,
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

  ask(method: string, ...given: unknown[]): Promise<unknown> {
    return this.home.ask(method, ...given);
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
    return opening.then(async (found) => ({ ...found, window: await this.windows.take(width * this.home.pixels) }));
  }

  async #find(created: Promise<unknown>): Promise<PageWindow> {
    const { tabs } = asObject(await created);
    const id = Number(asObject(Array.isArray(tabs) ? tabs[0] : undefined).id);
    this.#own.add(id);
    const target = await this.targetOf(id);
    if (!target) throw new Error('This page closed as it opened.');
    // What is unloaded to save memory is decided here.
    await this.ask('tabs.update', id, { autoDiscardable: false });
    return { id, target, window: 0 };
  }

  #hear(name: string, [first, second, third]: unknown[]): void {
    const id = Number(first);
    if (name === 'onCreated') void this.#created(first as TabFacts);
    else if (name === 'onUpdated') this.#tell({ what: 'changed', id, tab: third as TabFacts });
    else if (name === 'onZoom') this.#tell({ what: 'zoom', id });
    else if (name === 'onSignIn' || name === 'onSignInDropped') {
      if (name === 'onSignIn') this.signIns.ask(id, asObject(second));
      else this.signIns.drop(asText(second));
      this.#tell({ what: 'sign-in', id });
    } else if (name === 'onMenu') this.#tell({ what: 'menu', id, place: readPlace(asObject(second)) });
    else {
      this.#own.delete(id);
      this.#tell({ what: 'removed', id });
    }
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

/** "de-AT" and then "de", for sites that know no countries. */
function withoutCountries(languages: string[]): string[] {
  return [...new Set(languages.flatMap((language) => [language, language.replace(/-.*/, '')]))];
}

/** A website's process may be in the hands of the website. */
function readPlace({ x, y, link, editable, selected }: JsonObject): MenuPlace {
  const place = { x: asNumber(x) ?? 0, y: asNumber(y) ?? 0, editable: editable === true, selected: selected === true };
  return typeof link === 'string' ? { ...place, link } : place;
}

interface Asked {
  request: string;
  tab: number;
  question: SignInQuestion;
}

/** The servers that ask for a name and a password before they show anything, and which tab waits for it. */
class SignIns {
  readonly #asked = new Map<string, Asked>();
  /** Asked again, they were wrong. */
  readonly #answered = new Map<string, true>();

  /** `answer`: without a sign-in, the server shows what it has for strangers. */
  constructor(private readonly answer: (request: string, signIn?: SignIn) => void) {}

  ask(tab: number, { request, url, realm }: JsonObject): void {
    const id = asText(request);
    const { host = '', protocol } = tryParseUrl(asText(url)) ?? {};
    const question = {
      site: host,
      realm: asText(realm),
      isSecure: protocol === 'https:',
      again: this.#answered.has(id),
    };
    this.#asked.set(id, { request: id, tab, question });
  }

  /** The page has gone on without an answer. */
  drop(request: string): void {
    this.#asked.delete(request);
  }

  of(tab: number): SignInQuestion | undefined {
    return this.#of(tab)?.question;
  }

  /** The parts of a page ask one by one; what the person answers is for all of them. */
  settle(tab: number, signIn?: SignIn): void {
    const first = this.#of(tab)?.question;
    for (const { request, question, tab: at } of [...this.#asked.values()]) {
      if (at !== tab || question.site !== first?.site || question.realm !== first.realm) continue;
      this.#asked.delete(request);
      this.#answered.set(request, true);
      keepNewest(this.#answered, mostAnswered);
      this.answer(request, signIn);
    }
  }

  #of(tab: number): Asked | undefined {
    return [...this.#asked.values()].find((asked) => asked.tab === tab);
  }
}
