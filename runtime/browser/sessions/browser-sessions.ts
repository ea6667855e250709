import { mkdirSync } from 'node:fs';
import type { BrowserContext, Download, Page, Response } from 'playwright-core';
import { AgentView, hostOfPage } from '../../../common/browser/agent-view.ts';
import { heldLinkText, heldSiteText, ledInsideText } from '../../../common/browser/held-site.ts';
import { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import type { ShownSite } from '../../../common/browser/shown-site.ts';
import { SitePasses } from '../../../common/browser/site-passes.ts';
import { retold, type ToldText, toldLines } from '../../../common/browser/told-text.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { firstLine } from '../../../common/text/cut-text.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import type { BrowserProgram } from '../../../machine/processes/find-browser.ts';
import { requireBrowser } from '../../outside/browser-program.ts';
import type { Services } from '../../services.ts';
import { PassingProfiles, profileFolder } from '../../storage/profile-folder.ts';
import type { ProfileKeeper } from '../../sync/browser-states/browser-states.ts';
import { followFrames } from '../reading/frame-path.ts';
import { ArrivingTabs } from './arriving-tabs.ts';
import { BrowserLogs } from './browser-logs.ts';
import { closeBrowser, processOf } from './browser-process.ts';
import type { BrowserChange, BrowserSession, BrowserView } from './browser-session.ts';
import { leavePage } from './leave-page.ts';
import { observeSecretFields } from './observe-secret-fields.ts';
import { PageQuestions } from './page-questions.ts';
import { saveDownload } from './save-download.ts';
import { SiteGuard, type SiteRules } from './site-guard.ts';
import { agentOfBrowser, isApart } from './whose-browser.ts';
import { openWindow, type WindowPlace } from './window-place.ts';

const keptDownloads = 20;
const loadMs = 45_000;
const closeMs = 3000;
const mostLost = 100;
const mostHands = 500;
const blank = 'about:blank';

export interface SessionOptions {
  rules: SiteRules;
  /** A person holds the agent's browser. */
  personHas(agentId: string): boolean;
  /** The only site on which that person may be; missing for the owner. */
  siteOfHolder?(agentId: string): ShownSite;
  /** A session ended. */
  closed(agentId: string, reason: 'closed' | 'shutdown'): void;
  idleMs?: number;
  /** How long it stays open for a person who does nothing in it. */
  longestLeftMs?: number;
  actionTimeoutMs?: number;
  /** How many browsers apart are open at a time, since anybody may write to an agent. */
  mostApart?: number;
}

export type BrowserNeeds = Pick<Services, 'paths' | 'log' | 'clock' | 'outside' | 'host'>;

/**
 * The open browsers by their ids: one for each agent, with a profile that keeps its sign-ins, and those apart, of which
 * whoever asks for agents' browsers learns nothing.
 */
export class BrowserSessions {
  keeper?: ProfileKeeper;
  readonly #closing = new Map<string, Promise<void>>();
  readonly #open = new Map<string, BrowserSession>();
  readonly #launches = new Map<string, Promise<BrowserSession>>();
  /** The page at which an agent was when its browser ended, until another one is opened. */
  readonly #lost = new Map<string, string>();
  /** The one used last is last. */
  readonly #idle = new Map<string, NodeJS.Timeout>();
  readonly #guards = new WeakMap<BrowserSession, Promise<SiteGuard>>();
  readonly #downloading = new Map<string, number>();
  readonly #windows = new WeakMap<BrowserSession, WindowPlace>();
  readonly #processes = new WeakMap<BrowserSession, number>();
  readonly #passing: PassingProfiles;
  #swept?: Promise<void>;
  readonly #passingOf = new WeakMap<BrowserSession, string>();
  #holds = 0;
  readonly #watchers = new Set<(agentId: string, change: BrowserChange) => void>();

  constructor(
    private readonly services: BrowserNeeds,
    private readonly options: SessionOptions,
  ) {
    this.#passing = new PassingProfiles(services.paths.data);
  }

  get(browserId: string): BrowserSession | undefined {
    return this.#open.get(browserId);
  }

  /** The browser in which this part of an agent has a tab. */
  holding(part: string): BrowserSession | undefined {
    return [...this.#open.values()].find(({ hands }) => hands.has(part));
  }

  /** Starts the browser when it is not open. */
  async session(browserId: string): Promise<BrowserSession> {
    if (this.#holds > 0) throwUnavailable('No agent has a browser while the company’s ids change. Try again soon.');
    const session = this.#open.get(browserId) ?? (await this.#launchOnce(browserId));
    this.touch(session);
    await this.#guard(session);
    return session;
  }

  agents(): string[] {
    return [...this.#open.keys()].filter((id) => !isApart(id));
  }

  /** For a step that changes ids, after which the profiles are named: one that is in use would stay behind, or go to another agent. */
  async closedDuring<Result>(step: () => Promise<Result>): Promise<Result> {
    this.#holds++;
    try {
      await Promise.all([...this.#launches.keys(), ...this.#open.keys()].map((browserId) => this.close(browserId)));
      return await step();
    } finally {
      // An agent's id may be another one's by now.
      this.#lost.clear();
      this.#holds--;
    }
  }

  isOpen(browserId?: string): boolean {
    return browserId === undefined ? this.#open.size > 0 : this.#open.has(browserId);
  }

  onChange(watcher: (agentId: string, change: BrowserChange) => void): () => void {
    this.#watchers.add(watcher);
    return () => this.#watchers.delete(watcher);
  }

  changed(browserId: string, change: BrowserChange = 'page'): void {
    if (isApart(browserId)) return;
    for (const watcher of this.#watchers) {
      try {
        watcher(browserId, change);
      } catch (error) {
        this.services.log.debug('browser view listener failed', { error: errorText(error) });
      }
    }
  }

  /** The browser closes after a while without this. */
  touch(session: BrowserSession, unusedMs = 0): void {
    const { idleMs = 10 * minuteMs } = this.options;
    clearTimeout(this.#idle.get(session.browserId));
    this.#idle.delete(session.browserId);
    const timer = setTimeout(() => this.#closeIdle(session, unusedMs + idleMs), idleMs);
    this.#idle.set(session.browserId, timer.unref());
  }

  /** The page's tab id. A page gets one, its log and its downloads when it is first seen. */
  idOf(session: BrowserSession, page: Page): string {
    const known = session.tabIds.get(page);
    if (known) return known;
    const id = `t${session.nextTab++}`;
    session.tabIds.set(page, id);
    followFrames(page);
    session.logs.set(
      page,
      new BrowserLogs(
        page,
        () => this.services.clock.now(),
        () => this.options.personHas(session.browserId),
      ),
    );
    // Fails when the page is gone.
    session.arriving.arrived(page).catch(() => {});
    // Nothing can be loaded in it any more.
    page.on('crash', () => void page.close().catch(() => {}));
    page.on('dialog', async (dialog) => {
      await session.questions.answer(dialog);
      if (session.questions.forPerson !== undefined) this.changed(session.browserId);
    });
    page.on('download', (download) => void this.#keepDownload(session, download));
    return id;
  }

  page(session: BrowserSession, tab: string): Page {
    const page = openPages(session).find((open) => this.idOf(session, open) === tab);
    if (page) return page;
    throw new OstrelError('not_found', `No open tab ${tab}. List tabs with browser.tabs.`);
  }

  /** Without a tab, the one that this part of the agent read or used last. */
  current(session: BrowserSession, tab?: string, part?: string): Page {
    const wanted = openPages(session).find((open) => tab !== undefined && this.idOf(session, open) === tab);
    const page = tab === undefined ? pageInHand(session, part) : wanted;
    const lost = this.#lost.get(session.browserId);
    if (lost && (page?.url() ?? blank) === blank) {
      const text = `My browser was closed since I last used it, and its tabs with it. I was at ${lost}: browser.open opens a page again.`;
      throw new OstrelError('not_found', text);
    }
    const found = tab === undefined ? page : this.page(session, tab);
    if (!found) throw new OstrelError('not_found', 'No page is open. Open one with browser.open.');
    takeInHand(session, found, part);
    return found;
  }

  /** Opens an address in the tab, or in a new one in its place when its page does not let go. */
  async load(session: BrowserSession, page: Page, url: string): Promise<{ page: Page; response: Response | null }> {
    this.#lost.delete(session.browserId);
    const open = async (tab: Page) => {
      const response = await tab
        .goto(url, { waitUntil: 'domcontentloaded', timeout: loadMs })
        .catch(async (error: unknown) => {
          // The browser's own page about a dead address comes later, and would end the way to the next one.
          const hasPage = /net::ERR_(?!ABORTED)/.test(errorText(error));
          if (hasPage)
            await tab.waitForURL(/^chrome-error:/, { waitUntil: 'commit', timeout: closeMs }).catch(() => {});
          throw error;
        });
      await this.judged(session);
      if (session.ledInside) throw new Error('The page was left again.');
      return response;
    };
    const opening = open(page);
    if (await leavePage(page, opening, () => session.questions.floods(page))) return { page, response: await opening };
    opening.catch(() => {});
    const fresh = await session.context.newPage();
    session.tabIds.set(fresh, this.idOf(session, page));
    await answerWithin(closeMs, page.close()).catch(() => {});
    return { page: fresh, response: await open(fresh) };
  }

  /** Until no page stands there that the agent may not read. */
  async judged(session: BrowserSession): Promise<void> {
    await (await this.#guards.get(session))?.settled();
  }

  /** A new tab, or one that comes to the front, brings its window to the screen. */
  async putAway(session: BrowserSession): Promise<void> {
    if (!session.shown)
      await this.#windows
        .get(session)
        ?.show(false)
        .catch(() => {});
  }

  /** Makes the tab the one that its window shows. */
  async turnTo(session: BrowserSession, page: Page): Promise<void> {
    await page.bringToFront().catch(() => {});
    await this.putAway(session);
  }

  viewOf(browserId: string): BrowserView | undefined {
    const session = this.#open.get(browserId);
    if (!session) return undefined;
    return {
      context: session.context,
      active: activePage(session),
      tabs: openPages(session).map((page) => ({ page, tab: this.idOf(session, page) })),
      shown: session.shown,
      hasSecrets: (page) => page.frames().some((frame) => session.hidden.hasAny(frame.url())),
      isClosed: (page) => {
        const { rules } = this.options;
        const site = hostOfPage(page.url());
        return site !== '' && rules.active(browserId) && !rules.open(browserId, site);
      },
      questions: session.questions,
      keptForHolder: () => this.#guard(session),
      steer: (page) => {
        session.texts.delete(page);
        session.looks.delete(page);
        takeInHand(session, page);
        this.touch(session);
      },
      turnTo: (page) => this.turnTo(session, page),
      onScreen: async (shown) => {
        await this.#windows.get(session)?.show(shown);
        session.shown = shown;
        this.touch(session);
      },
      personOpen: (page, url) => withPersonStep(session, async () => (await this.load(session, page, url)).page),
      personStep: (step) => withPersonStep(session, step),
    };
  }

  /** Without an agent, closes all of them, side by side: the runtime ends. */
  async close(browserId?: string): Promise<void> {
    const launches = browserId === undefined ? [...this.#launches.values()] : [this.#launches.get(browserId)];
    await Promise.allSettled(launches);
    const sessions = browserId === undefined ? [...this.#open.values()] : [this.#open.get(browserId)];
    const reason = browserId === undefined ? 'shutdown' : 'closed';
    await Promise.all(sessions.map((session) => session && this.#close(session, reason)));
  }

  async #close(session: BrowserSession, reason: 'closed' | 'shutdown'): Promise<void> {
    const { browserId } = session;
    const closing = this.#end(session, reason);
    this.#closing.set(browserId, closing);
    await closing;
    if (this.#closing.get(browserId) === closing) this.#closing.delete(browserId);
  }

  async #end(session: BrowserSession, reason: 'closed' | 'shutdown'): Promise<void> {
    this.#drop(session, reason);
    const { log } = this.services;
    if (!isApart(session.browserId)) await this.keeper?.closing(session.browserId, session.context, reason);
    const pid = this.#processes.get(session);
    await closeBrowser(session.context, { pid, log, reason }).catch((error: unknown) => {
      log.debug('browser close failed', { agentId: agentOfBrowser(session.browserId), error: errorText(error) });
    });
    const passing = this.#passingOf.get(session);
    if (passing) await this.#passing.remove(passing);
  }

  #drop(session: BrowserSession, reason: 'closed' | 'shutdown'): void {
    const { browserId } = session;
    if (this.#open.get(browserId) !== session) return;
    this.#open.delete(browserId);
    const { active, looks } = session;
    const address = (active && looks.get(active)?.url) ?? blank;
    if (address !== blank) this.#lost.set(browserId, address);
    keepNewest(this.#lost, mostLost);
    clearTimeout(this.#idle.get(browserId));
    this.#idle.delete(browserId);
    this.options.closed(browserId, reason);
    this.changed(browserId, 'close');
  }

  /** A half-filled form of the person's and a running download are worth waiting for. */
  #closeIdle(session: BrowserSession, unusedMs: number): void {
    const { browserId, shown } = session;
    if (this.#open.get(browserId) !== session || shown) return;
    if (this.#downloading.get(browserId)) {
      this.touch(session);
      return;
    }
    const { personHas, longestLeftMs = 12 * hourMs } = this.options;
    const isForPerson = personHas(browserId) || [...session.leftForPerson].some((page) => !page.isClosed());
    // Whoever forgets to hand it back would keep it from its agent for good.
    if (isForPerson && unusedMs < longestLeftMs) {
      this.touch(session, unusedMs);
      return;
    }
    this.services.log.debug('browser idle, closing', { agentId: agentOfBrowser(browserId) });
    void this.close(browserId);
  }

  /** Closes those apart that were used longest ago. */
  async #makeRoom(): Promise<void> {
    const { mostApart = 4 } = this.options;
    const apart = [...this.#idle.keys()].filter(isApart);
    const starting = [...this.#launches.keys()].filter(isApart);
    const surplus = Math.max(0, apart.length + starting.length - mostApart);
    await Promise.all(apart.slice(0, surplus).map((id) => this.close(id)));
  }

  #launchOnce(browserId: string): Promise<BrowserSession> {
    const running = this.#launches.get(browserId);
    if (running) return running;
    const launch = this.#launch(browserId).finally(() => this.#launches.delete(browserId));
    this.#launches.set(browserId, launch);
    return launch;
  }

  async #launch(browserId: string): Promise<BrowserSession> {
    // Two browsers cannot share a profile.
    await this.#closing.get(browserId);
    const { paths, outside, log, host } = this.services;
    const program = requireBrowser(this.services);
    await (this.#swept ??= this.#passing.remove());
    const isPassing = isApart(browserId);
    if (isPassing) await this.#makeRoom();
    const agentId = agentOfBrowser(browserId);
    const profile = isPassing ? this.#passing.make() : profileFolder(paths.data, agentId);
    mkdirSync(profile, { recursive: true, mode: 0o700 });
    const want = async (wanted: boolean) => void (await host.wantAgentWindow?.({ profile, wanted }).catch(() => {}));
    // The last one may have ended while a person had it on the screen.
    await want(false);
    const { context, place } = await openWindow(program, profile, outside).catch((error: unknown) => {
      if (isPassing) void this.#passing.remove(profile);
      log.warn('browser launch failed', { agentId, browser: program.name, error: firstLine(errorText(error)) });
      throw launchError(errorText(error), program);
    });
    context.setDefaultTimeout(this.options.actionTimeoutMs ?? 10_000);
    const session = newSession(browserId, context, this.options);
    this.#windows.set(session, {
      async show(shown) {
        await want(shown);
        await place.show(shown);
      },
    });
    if (isPassing) this.#passingOf.set(session, profile);
    const pid = await processOf(context);
    if (pid !== undefined) this.#processes.set(session, pid);

    // From here on the browser may end at any moment.
    let ended = false;
    context.on('close', () => {
      ended = true;
      this.#drop(session, 'closed');
      if (isPassing) void this.#passing.remove(profile);
    });
    context.on('page', (page) => {
      this.idOf(session, page);
      void this.putAway(session);
      this.changed(browserId);
    });
    await session.arriving.watch(context).catch(() => {});
    await observeSecretFields(context, session.hidden).catch(() => {});
    for (const page of context.pages()) this.idOf(session, page);
    if (!isPassing) await withPersonStep(session, async () => this.keeper?.opened(agentId, context));
    if (ended) throw launchError('The browser closed while it started.', program);
    this.#open.set(browserId, session);
    log.info('browser started', { agentId, browser: program.name });
    this.changed(browserId, 'open');
    return session;
  }

  /** A browser that was open before it needed a guard gets one with its next use. */
  async #guard(session: BrowserSession): Promise<void> {
    const { browserId } = session;
    const { rules, personHas, siteOfHolder = () => undefined } = this.options;
    if (!this.#guards.has(session)) {
      if (!rules.active(browserId) && !rules.knowsMailed() && siteOfHolder(browserId) === undefined) return;
      const guard = new SiteGuard(session, rules, {
        isThere: () => personHas(browserId),
        site: () => siteOfHolder(browserId),
        tell: (text) => {
          session.questions.forPerson = text;
          this.changed(browserId);
        },
      });
      this.#guards.set(
        session,
        guard.install().then(() => guard),
      );
    }
    const guard = await this.#guards.get(session)?.catch((error: unknown) => {
      this.#guards.delete(session);
      throw error;
    });
    await guard?.forbidWorkers();
    await guard?.keepOutside();
    await guard?.settled();
  }

  async #keepDownload(session: BrowserSession, download: Download): Promise<void> {
    const { browserId } = session;
    const { paths, clock, log } = this.services;
    const count = (by: number) => this.#downloading.set(browserId, (this.#downloading.get(browserId) ?? 0) + by);
    count(1);
    session.downloadNews.set(download, 'A download is under way. browser.tabs lists it once it is saved.');
    let failed = 'A download failed.';
    const onFull = () => (failed = 'A download was stopped: the disk is almost full.');
    const place = { workspace: paths.workspace, agentId: agentOfBrowser(browserId), now: clock.now(), log, onFull };
    const path = await saveDownload(download, place);
    count(-1);
    const news = path ? `Downloaded to ${path} in the workspace.` : failed;
    session.downloadNews.set(download, news);
    if (this.options.personHas(browserId)) {
      // It leaves the picture that they see as it was.
      session.questions.forPerson = news;
      this.changed(browserId);
    }
    // The browser shows its window with the news of a download.
    await this.putAway(session);
    if (path) session.downloads = [...session.downloads, path].slice(-keptDownloads);
  }
}

function newSession(browserId: string, context: BrowserContext, { personHas, rules }: SessionOptions): BrowserSession {
  const hidden = new HiddenBySite();
  const session: BrowserSession = {
    browserId,
    context,
    tabIds: new WeakMap(),
    nextTab: 1,
    downloads: [],
    downloadNews: new Map(),
    questions: new PageQuestions(() => (personHas(browserId) ? (session.shown ? 'window' : 'picture') : undefined)),
    texts: new WeakMap(),
    looks: new WeakMap(),
    logs: new WeakMap(),
    hidden,
    viewOf(page) {
      const isOpen = (site: string) => site === hostOfPage(page.url()) || rules.open(browserId, site);
      return new AgentView(hidden, rules.active(browserId) ? isOpen : undefined);
    },
    passes: new SitePasses(),
    personSteps: 0,
    arriving: new ArrivingTabs(),
    hands: new Map(),
    endedParts: new Set(),
    leftForPerson: new Set(),
    shown: false,
  };
  return session;
}

function launchError(message: string, { name }: BrowserProgram): OstrelError {
  if (/already running|already in use|ProcessSingleton/i.test(message)) {
    return new OstrelError(
      'conflict',
      "This agent's browser profile is already open in another window or app. Close it and try again.",
    );
  }
  return new OstrelError('unavailable', `The browser (${name}) could not start.`);
}

export function openPages({ context }: BrowserSession): Page[] {
  return context.pages().filter((page) => !page.isClosed());
}

export function activePage(session: BrowserSession): Page | undefined {
  const pages = openPages(session);
  return pages.find((page) => page === session.active) ?? pages.at(-1);
}

/** A part of the agent begins at the agent's page, whose refs it may know. */
export function pageInHand(session: BrowserSession, part = ''): Page | undefined {
  const { hands } = session;
  const page = hands.get(part) ?? hands.get('');
  if (page && !page.isClosed()) return page;
  const isFree = (open: Page) => !isInOtherHands(session, open, part);
  return (page && openPages(session).findLast(isFree)) ?? activePage(session);
}

export function takeInHand(session: BrowserSession, page: Page, part = ''): void {
  session.active = page;
  // An ended part may be tried again.
  session.endedParts.delete(part);
  session.hands.delete(part);
  session.hands.set(part, page);
  keepNewest(session.hands, mostHands);
}

/** Another part of the agent works there. */
export function isInOtherHands({ hands }: BrowserSession, page: Page, part = ''): boolean {
  return [...hands].some(([other, held]) => other !== part && held === page);
}

/** The agent was let through to this site. */
export async function withSitePass<T>(session: BrowserSession, url: string, go: () => Promise<T>): Promise<T> {
  const release = session.passes.pass(url);
  try {
    return await go();
  } finally {
    release();
  }
}

/** Whatever a page does during this is the person's will. */
export async function withPersonStep<T>(session: BrowserSession, step: () => Promise<T>): Promise<T> {
  session.personSteps++;
  try {
    return await step();
  } finally {
    session.personSteps--;
  }
}

/** What happened beside the page since the agent was last told. */
export function takeNews({ downloadNews, questions, hidden }: BrowserSession): ToldText {
  const asked = questions.take();
  const news = [
    retold(() => hidden.redact(asked)),
    ...[...new Set(downloadNews.values())].map((one) => retold(() => one)),
  ];
  downloadNews.clear();
  return toldLines(news);
}

/** What to tell the agent of a site that the guard held back since it was last asked. */
export function takeHeldSite(session: BrowserSession): ToldText | '' {
  const { held, ledInside, heldLink } = session;
  session.held = undefined;
  session.ledInside = undefined;
  session.heldLink = undefined;
  if (heldLink) return retold(() => heldLinkText(heldLink));
  if (ledInside) return retold(() => ledInsideText(ledInside));
  return held ? retold(() => heldSiteText(held)) : '';
}
