import { setTimeout as sleep } from 'node:timers/promises';
import type { Page, Response } from 'playwright-core';
import { retold, type ToldText, told, toldLines } from '../../common/browser/told-text.ts';
import { errorText, OstrelError, throwBadRequest } from '../../common/errors.ts';
import type { BrowserTab } from '../../common/records/live-view.ts';
import { mebibyte } from '../../common/sizes.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import { tryParseUrl, urlHost } from '../../common/web-hosts.ts';
import { findTotpKeys } from '../security/secrets/totp/find-totp-keys.ts';
import type { TotpParams } from '../security/secrets/totp/totp-key.ts';
import type { ProfileKeeper } from '../sync/browser-states/browser-states.ts';
import { isChallengeResponse } from './reading/is-challenge-response.ts';
import { toldLook } from './reading/page-look.ts';
import { PageReader } from './reading/page-reader.ts';
import type { BatchResult, BrowserUse, PageState } from './reading/page-state.ts';
import { readFieldValue } from './reading/read-field-value.ts';
import { readSetupTexts } from './reading/read-setup-texts.ts';
import { readSecretFields, secretMasks } from './reading/secret-fields.ts';
import type { BrowserChange, BrowserSession, BrowserView, PageLook } from './sessions/browser-session.ts';
import {
  type BrowserNeeds,
  BrowserSessions,
  isInOtherHands,
  openPages,
  pageInHand,
  type SessionOptions,
  takeHeldSite,
  takeInHand,
  takeNews,
  withPersonStep,
  withSitePass,
} from './sessions/browser-sessions.ts';
import type { BrowserId } from './sessions/whose-browser.ts';
import { actionError } from './steps/action-error.ts';
import type { BrowserStep, StepOptions } from './steps/browser-step.ts';
import { inPageTurn } from './steps/page-turns.ts';
import { checkPageUrl } from './steps/page-url.ts';
import { locateCss } from './steps/resolve-target.ts';
import { runSteps } from './steps/run-steps.ts';
import { noteSiteUse } from './steps/site-use.ts';
import { BrowserTakeovers, takenOverText } from './takeover/browser-takeovers.ts';

/**
 * What a page gets after each step before the agent reads it. Many dialogs appear only behind a transition, and a look
 * that comes too early costs a whole call of the model.
 */
export const restMs = 400;
const longestAnswerMs = 1000;
const mostSteps = 20;
const mostLeft = 8;
const largestPicture = 8 * mebibyte;
const mostRead = mebibyte;

export interface TabCall {
  tab?: string;
  use?: BrowserUse;
}

interface PageText extends PageLook {
  text: ToldText;
}

interface ManagerOptions
  extends Pick<SessionOptions, 'rules' | 'idleMs' | 'longestLeftMs' | 'actionTimeoutMs' | 'mostApart'> {
  settleMs?: number;
}

/**
 * The agents' browsers. What agents ask for takes the id of the browser that their turn has; people know those that go by an
 * agent's id alone. While a person holds one, all that its agent asks of it is refused.
 */
export class BrowserManager {
  readonly takeovers: BrowserTakeovers;
  /** The longest that one action may take. */
  readonly timeoutMs: number;
  readonly #sessions: BrowserSessions;
  readonly #reader: PageReader;

  constructor(
    private readonly services: BrowserNeeds,
    { settleMs = restMs, actionTimeoutMs = 10_000, ...options }: ManagerOptions,
  ) {
    this.timeoutMs = actionTimeoutMs;
    this.takeovers = new BrowserTakeovers(services.clock);
    this.#sessions = new BrowserSessions(services, {
      ...options,
      actionTimeoutMs,
      personHas: (browserId) => this.takeovers.active(browserId),
      siteOfHolder: (browserId) => this.takeovers.siteOf(browserId),
      closed: (browserId, reason) => this.takeovers.forget(browserId, reason),
    });
    this.#reader = new PageReader(
      this.#sessions,
      async (session, page) => {
        await settle(session, page, settleMs);
        await this.#sessions.judged(session);
      },
      (browserId) => (this.takeovers.active(browserId) ? takenOverText : undefined),
    );
  }

  open(browserId: BrowserId, { use, ...page }: TabCall & { url: string; newTab?: boolean }): Promise<PageState> {
    this.takeovers.guard(browserId, use);
    return this.#navigate(browserId, page, use?.part);
  }

  /** The page of the agent's browser waits for a person: it stays open for hours, and other sites get tabs of their own. */
  leaveForPerson(browserId: BrowserId, { page, use }: { page?: Page; use?: BrowserUse }): void {
    const session = this.#sessions.get(browserId);
    const left = page ?? (session && pageInHand(session, use?.part));
    if (!session || !left) return;
    session.leftForPerson = new Set([...session.leftForPerson, left].filter((one) => !one.isClosed()));
  }

  /** The same for the person, whom no takeover keeps out. */
  async openForPerson(agentId: string, url: string): Promise<void> {
    await withPersonStep(await this.#sessions.session(agentId), () => this.#navigate(agentId, { url }));
  }

  async snapshot(browserId: BrowserId, { tab, use }: TabCall = {}): Promise<PageState> {
    const { session, page } = await this.tabOf(browserId, tab, use);
    return this.#reader.state(session, page);
  }

  async batch(
    browserId: BrowserId,
    { steps, tab, use, full, ...options }: TabCall & StepOptions & { steps: readonly BrowserStep[]; full?: boolean },
  ): Promise<BatchResult> {
    if (steps.length < 1 || steps.length > mostSteps) throwBadRequest('A batch has 1 to 20 steps.');
    const found = await this.tabOf(browserId, tab, use);
    const { session, page } = found;
    const mark = this.#reader.mark(session, page, use?.part);
    const address = page.url();
    takeHeldSite(session);
    const runAll = () =>
      runSteps(page, steps, {
        motion: 'human',
        ...options,
        secret:
          options.secret &&
          (async (id, host, formHosts) => {
            const value = (await options.secret?.(id, host, formHosts)) ?? '';
            if (options.careOf?.(id) !== 'shown') session.hidden.learnStored(value, `http://${host}`);
            return value;
          }),
        tab: found.tab,
        timeoutMs: this.timeoutMs,
        workspace: this.services.paths.workspace,
        stop: () => (this.takeovers.active(browserId) ? takenOverText : undefined),
      });
    const { run, review } = await session.questions.during(async () => {
      const { isOutdated, ...ran } = await runAll();
      return { run: ran, review: await this.#reader.review(session, page, mark, full || isOutdated) };
    });
    // What the page says while a person uses it is theirs.
    const news = this.takeovers.active(browserId) ? [] : [takeHeldSite(session), takeNews(session)];
    const text = toldLines([...news, review.changes.text]);
    // It may quote what the page says of a field.
    const failure = run.failure && { failure: session.hidden.redact(run.failure, address) };
    return { ...review, changes: { ...review.changes, text }, ...run, ...failure, total: steps.length };
  }

  /** `mask`: what the agent reads of a text. Whatever that leaves out is black in the picture. */
  async screenshot(
    browserId: BrowserId,
    { tab, use, fullPage = false, mask: maskText }: TabCall & { fullPage?: boolean; mask(text: string): string },
  ) {
    const found = await this.tabOf(browserId, tab, use);
    const { session, page } = found;
    await this.refreshHidden(session, page);
    const mask = await secretMasks(page, session.viewOf(page), maskText);
    const data = await page
      .screenshot({ type: 'jpeg', quality: 70, scale: 'css', timeout: 20_000, fullPage, mask, maskColor: '#000000' })
      .catch((error: unknown) => {
        throw actionError(error);
      });
    if (data.length > largestPicture) {
      throw new OstrelError(
        'conflict',
        'The page screenshot is too large; take a viewport screenshot instead of fullPage.',
      );
    }
    const { url, title } = await addressOf(session, page);
    return { data, mime: 'image/jpeg' as const, tab: found.tab, url, title };
  }

  /** What a person reads on the page, or in the first element that the selector matches. */
  async extract(
    browserId: BrowserId,
    { tab, use, css }: TabCall & { css?: string } = {},
  ): Promise<PageText & { tab: string }> {
    const found = await this.tabOf(browserId, tab, use);
    const { session, page } = found;
    await this.refreshHidden(session, page);
    const element = locateCss(page, css ?? 'body').first();
    const redact = (given: string) => session.viewOf(page).text(given, [page.url()]);
    const read = await element.innerText({ timeout: this.timeoutMs }).catch((error: unknown) => {
      throw actionError(new Error(redact(errorText(error))), css === undefined ? undefined : { css: redact(css) });
    });
    // Without the look back, a long run of blanks would be tried again from each of them.
    const dense = (whole: string) =>
      whole
        .replace(/(?<![ \t])[ \t]+\n/g, '\n')
        .replace(/\n{3,}/g, '\n\n')
        .trim();
    const text = retold(dense, redact(firstChars(read, mostRead)));
    const address = await addressOf(session, page);
    const isCut = read.length > mostRead && told`[Only the first ${mostRead} characters of this page were read.]`;
    return { text: toldLines([text, isCut]), tab: found.tab, ...address };
  }

  async tabs(
    browserId: BrowserId,
    { close, activate, use }: { close?: string; activate?: string; use?: BrowserUse } = {},
  ): Promise<{ tabs: BrowserTab[]; downloads: string[] }> {
    this.takeovers.guard(browserId, use);
    const session = await this.#sessions.session(browserId);
    if (close !== undefined) {
      const page = this.#sessions.page(session, close);
      for (const [part, held] of session.hands) if (held === page) session.hands.delete(part);
      await page.close().catch(() => {});
    }
    if (activate !== undefined) {
      const page = this.#sessions.page(session, activate);
      takeInHand(session, page, use?.part);
      await this.#sessions.turnTo(session, page);
    }
    if (close !== undefined || activate !== undefined) this.#sessions.changed(browserId);
    const active = pageInHand(session, use?.part);
    const tabs = openPages(session).map(async (page) => ({
      tab: this.#sessions.idOf(session, page),
      ...(await addressOf(session, page)),
      active: page === active,
    }));
    return { tabs: await Promise.all(tabs), downloads: [...session.downloads] };
  }

  /** For steps that go by what the agent read of its tab, which may have closed by itself: refs are in other tabs, too. */
  checkTabInHand(browserId: BrowserId, { part = '' }: BrowserUse): void {
    if (!this.#sessions.get(browserId)?.hands.get(part)?.isClosed()) return;
    const text =
      'The tab in which I worked has closed, so nothing was done. browser.snapshot shows the one that I have now.';
    throw new OstrelError('not_found', text);
  }

  /** Closes the one in which this part of the agent works, if it has any, and shows the one before it again. */
  async closeTabOf(browserId: BrowserId, part: string, before?: Page): Promise<void> {
    const session = this.#sessions.get(browserId);
    const page = session?.hands.get(part);
    if (!session || !page) return;
    await page.close().catch(() => {});
    session.hands.delete(part);
    // Meanwhile other parts may have gone on, or a person have taken the browser over.
    if (!before || before.isClosed() || session.active !== page || this.takeovers.active(browserId)) return;
    session.active = before;
    await this.#sessions.turnTo(session, before);
  }

  /** What it prepared in its tab may be for others to go on with, but a hundred parts would leave a hundred tabs. */
  partEnded(part: string): void {
    const session = this.#sessions.holding(part);
    if (!session || this.takeovers.active(session.browserId)) return;
    session.endedParts.add(part);
    const left = [...session.endedParts].flatMap((ended) => {
      const page = session.hands.get(ended);
      if (!page || page.isClosed()) session.endedParts.delete(ended);
      else if (!isInOtherHands(session, page, ended) && !session.leftForPerson.has(page)) return page;
      return [];
    });
    for (const page of left.slice(0, -mostLeft)) void page.close().catch(() => {});
  }

  async fieldValue(browserId: BrowserId, { tab, use, ref }: TabCall & { ref: string }) {
    const { page } = await this.tabOf(browserId, tab, use);
    return { host: hostOf(page), ...(await readFieldValue(page, ref, this.timeoutMs)) };
  }

  /** The keys of a two-factor set-up that the page shows. */
  async setupKeys(browserId: BrowserId, { tab, use }: TabCall = {}): Promise<{ host: string; keys: TotpParams[] }> {
    const { page } = await this.tabOf(browserId, tab, use);
    return { host: hostOf(page), keys: findTotpKeys(await readSetupTexts(page)) };
  }

  /** What the agent last read of a page, unless its browser is closed or a person holds it. */
  lastSeen(browserId: BrowserId, { tab, use }: TabCall): { url: string; snapshot?: ToldText } | undefined {
    const session = this.takeovers.active(browserId) ? undefined : this.#sessions.get(browserId);
    const page =
      session &&
      (tab === undefined
        ? pageInHand(session, use?.part)
        : openPages(session).find((one) => session.tabIds.get(one) === tab));
    return page && { url: page.url(), snapshot: session.texts.get(page) };
  }

  /** What the agent's tab shows, without starting a browser for it; nothing while a person holds it. */
  openPage(browserId: BrowserId, use?: BrowserUse): Page | undefined {
    const session = this.takeovers.active(browserId) ? undefined : this.#sessions.get(browserId);
    return session && pageInHand(session, use?.part);
  }

  /** Refused while a person holds the browser; starts it otherwise. */
  async tabOf(
    browserId: BrowserId,
    tab?: string,
    use?: BrowserUse,
  ): Promise<{ session: BrowserSession; page: Page; tab: string }> {
    this.takeovers.guard(browserId, use);
    const session = await this.#sessions.session(browserId);
    const page = this.#sessions.current(session, tab, use?.part);
    return { session, page, tab: this.#sessions.idOf(session, page) };
  }

  get reader(): PageReader {
    return this.#reader;
  }

  /** Learns what stands in the page's secret fields, before any of its text goes to the agent. */
  async refreshHidden(session: BrowserSession, page: Page): Promise<void> {
    await readSecretFields(page, session.hidden);
  }

  isOpen(agentId?: string): boolean {
    return this.#sessions.isOpen(agentId);
  }

  /** Whose browser is open. */
  agents(): string[] {
    return this.#sessions.agents();
  }

  /** Closes all, and opens none before the step is done. */
  closedDuring<Result>(step: () => Promise<Result>): Promise<Result> {
    return this.#sessions.closedDuring(step);
  }

  /** The keeper takes care of all profiles from now on, to the end of the runtime. */
  keepProfiles(keeper: ProfileKeeper): void {
    this.#sessions.keeper = keeper;
  }

  onChange(watcher: (agentId: string, change: BrowserChange) => void): () => void {
    return this.#sessions.onChange(watcher);
  }

  viewOf(agentId: string): BrowserView | undefined {
    return this.#sessions.viewOf(agentId);
  }

  close(agentId?: string): Promise<void> {
    return this.#sessions.close(agentId);
  }

  async #navigate(
    browserId: string,
    { url, newTab, tab }: { url: string; newTab?: boolean; tab?: string },
    part?: string,
  ) {
    const address = checkPageUrl(url);
    const session = await this.#sessions.session(browserId);
    const wanted = newTab
      ? undefined
      : tab === undefined
        ? pageFor(session, address, part)
        : this.#sessions.page(session, tab);
    const page = wanted ?? (await session.context.newPage());
    takeInHand(session, page, part);
    // Opened at once in one tab, each address would end the one before it.
    return inPageTurn(page, () => this.#goTo(session, page, address, part));
  }

  async #goTo(session: BrowserSession, current: Page, address: string, part?: string): Promise<PageState> {
    const { browserId } = session;
    let page = current;
    this.#sessions.idOf(session, page);
    takeInHand(session, page, part);
    takeHeldSite(session);
    let response: Response | null = null;
    try {
      const load = () => this.#sessions.load(session, page, address);
      ({ page, response } = await withSitePass(session, address, load));
      takeInHand(session, page, part);
      this.takeovers.opened(browserId, page);
      noteSiteUse(page);
    } catch (error) {
      const held = takeHeldSite(session);
      if (held) throw new OstrelError('forbidden', held);
      // The page stays, and the agent reads below where the file went.
      if (!/download is starting/i.test(errorText(error))) throw actionError(error);
    } finally {
      this.#sessions.changed(browserId);
    }
    await this.#reader.settle(session, page);
    const state = await this.#reader.state(session, page);
    const snapshot = toldLines([takeNews(session), state.snapshot]);
    return { ...state, snapshot, ...(isChallengeResponse(response) && { humanCheck: true as const }) };
  }
}

/** Where an address may take the place of the page that is there. */
function pageFor(session: BrowserSession, url: string, part?: string): Page | undefined {
  const page = pageInHand(session, part);
  if (!page || isInOtherHands(session, page, part)) return undefined;
  return session.leftForPerson.has(page) && urlHost(page.url()) !== urlHost(url) ? undefined : page;
}

async function settle({ arriving, logs }: BrowserSession, page: Page, settleMs: number): Promise<void> {
  await page.waitForLoadState('domcontentloaded', { timeout: 5000 }).catch(() => {});
  await sleep(settleMs);
  // Else the agent would read "Sending…" and have to look again.
  const latest = performance.now() + longestAnswerMs;
  while (logs.get(page)?.isWaiting && performance.now() < latest) await sleep(100);
  await arriving.settled();
}

function addressOf(session: BrowserSession, page: Page): Promise<PageLook> {
  return toldLook(page, session.viewOf(page));
}

function hostOf(page: Page): string {
  return tryParseUrl(page.url())?.hostname ?? '';
}
