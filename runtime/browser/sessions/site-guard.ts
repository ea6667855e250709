import type { BrowserContext, CDPSession, Page, Request, Route } from 'playwright-core';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { domainAllowed, urlHost } from '../../../common/web-hosts.ts';
import type { BrowserSession } from './browser-session.ts';

const answerMs = 1000;

/** What the security gate says of agents' browsers right now. */
export interface SiteRules {
  /** Sites are asked for one by one. */
  active(): boolean;
  open(agentId: string, site: string): boolean;
}

/** The first load of a new tab, which nothing could judge yet. */
interface Parked {
  url: string;
  method: string;
  headers: Record<string, string>;
  body?: string;
}

/**
 * In Secure mode, keeps the tabs of an agent's browser on the sites that are open to it, wherever a page tries to go:
 * by a link, a form, a script, a redirect or a new tab.
 *
 * The driver's routes see no redirects, and for a new tab they come before its page is known. So the documents of each
 * tab pass a second check over DevTools, and the first load of a new tab is held with an empty page until that stands.
 */
export class SiteGuard {
  readonly #parked = new Map<string, Parked>();
  /** Tabs whose first load runs: they show nothing yet, so their opener's site counts. */
  readonly #loading = new WeakMap<Page, Parked>();

  constructor(
    private readonly session: BrowserSession,
    private readonly rules: SiteRules,
    private readonly personHas: () => boolean,
  ) {}

  async install(): Promise<void> {
    const { context } = this.session;
    await context.route('**/*', (route) => this.#route(route).catch(() => {}));
    context.on('page', (page) => this.session.arriving.add(this.#watch(context, page)));
    await Promise.all(context.pages().map((page) => this.#watch(context, page)));
  }

  async #route(route: Route): Promise<void> {
    const request = route.request();
    if (!request.isNavigationRequest()) return route.fallback();
    const frame = frameOf(request);
    if (!frame) return this.#park(route, request);
    if (frame.parentFrame() || this.#loading.has(frame.page())) return route.fallback();
    // With any other reason, an error page would take the place of what the agent has written on this one.
    return (await this.#holds(request.url(), frame.page())) ? route.abort('aborted') : route.fallback();
  }

  async #park(route: Route, request: Request): Promise<void> {
    if (!this.#guards()) return route.fallback();
    const { url, method, headers } = { url: request.url(), method: request.method(), headers: request.headers() };
    this.#parked.set(url, { url, method, headers, body: request.postDataBuffer()?.toString('base64') });
    // Without an icon of its own, the browser would ask the site for one.
    return route.fulfill({ contentType: 'text/html', body: '<link rel="icon" href="data:,">' });
  }

  async #watch(context: BrowserContext, page: Page): Promise<void> {
    try {
      const devtools = await context.newCDPSession(page);
      await this.#interceptDocuments(devtools, page);
      const parked = this.#parked.get(page.url());
      if (!parked) return;
      this.#parked.delete(parked.url);
      this.#loading.set(page, parked);
      await page.goto(parked.url, { waitUntil: 'commit' });
    } catch {
      // The tab is gone, or its load was held.
    } finally {
      this.#loading.delete(page);
    }
  }

  async #interceptDocuments(devtools: CDPSession, page: Page): Promise<void> {
    const { frameTree } = await devtools.send('Page.getFrameTree');
    devtools.on('Fetch.requestPaused', async ({ requestId, frameId, request }) => {
      const isTop = frameId === frameTree.frame.id;
      const held = isTop && (await this.#holds(request.url, page));
      const sending = held
        ? devtools.send('Fetch.failRequest', { requestId, errorReason: this.#failure(page) })
        : devtools.send('Fetch.continueRequest', { requestId, ...(isTop && this.#asParked(request.url, page)) });
      await sending.catch(() => {});
    });
    // A worker of the site would answer for it without a request that could be held.
    await devtools.send('Network.enable');
    await devtools.send('Network.setBypassServiceWorker', { bypass: true });
    await this.#forgetWorkers(devtools);
    const patterns = [{ urlPattern: '*', resourceType: 'Document' as const, requestStage: 'Request' as const }];
    await devtools.send('Fetch.enable', { patterns });
  }

  /** In a new tab one would answer before anything could look, also for a site that was closed since. */
  async #forgetWorkers(devtools: CDPSession): Promise<void> {
    const forgotten = new Promise<void>((resolve) => {
      devtools.on('ServiceWorker.workerRegistrationUpdated', async ({ registrations }) => {
        const left = this.rules.active() ? registrations.filter(({ isDeleted }) => !isDeleted) : [];
        const forget = left.map(({ scopeURL }) => devtools.send('ServiceWorker.unregister', { scopeURL }));
        await Promise.allSettled(forget);
        resolve();
      });
    });
    await devtools.send('ServiceWorker.enable');
    await waitAtMost(answerMs, forgotten);
  }

  /** A new tab that stayed would count as one that shows the site already. */
  #failure(page: Page): 'Aborted' | 'BlockedByClient' {
    return this.#loading.has(page) ? 'BlockedByClient' : 'Aborted';
  }

  /** A form that was sent into a new tab is sent again as it was. */
  #asParked(url: string, page: Page) {
    const parked = this.#loading.get(page);
    if (!parked || parked.url !== url || parked.method === 'GET') return {};
    const headers = Object.entries(parked.headers).map(([name, value]) => ({ name, value }));
    return { method: parked.method, postData: parked.body, headers };
  }

  async #holds(url: string, page: Page): Promise<boolean> {
    const site = urlHost(url);
    if (!site || !this.#guards()) return false;
    const { session, rules } = this;
    const near = [...session.passes.sites(), await this.#shownSite(page)];
    if (domainAllowed(near, site) || rules.open(session.agentId, site)) return false;
    session.held = site;
    return true;
  }

  #guards(): boolean {
    return this.rules.active() && this.session.personSteps === 0 && !this.personHas();
  }

  async #shownSite(page: Page): Promise<string> {
    const own = this.#loading.has(page) ? '' : urlHost(page.url());
    if (own) return own;
    const opener = await page.opener().catch(() => null);
    return opener ? urlHost(opener.url()) : '';
  }
}

/** Nothing for the first request of a new tab: its page is not there yet. */
function frameOf(request: Request) {
  try {
    return request.frame();
  } catch {
    return undefined;
  }
}
