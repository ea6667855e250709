import type { BrowserContext, CDPSession, Response } from 'playwright-core';
import { onlySiteText, type ShownSite } from '../../../common/browser/shown-site.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { cameFromInside, leadsInside } from '../../net/outgoing/public-fetch.ts';
import type { BrowserSession } from './browser-session.ts';

const mostTabs = 1000;
/** Some sign-ins lead over several hosts. */
const mostWaysBack = 8;
/** Older browsers have one permission for both. */
const innerNetworks = ['local-network-access', 'local-network', 'loopback-network'];

const answerMs = 1000;
const forbid = `if (self.ServiceWorkerContainer) ServiceWorkerContainer.prototype.register = async () => {
  throw new DOMException('Service workers are off.', 'SecurityError');
}`;

/** What the security gate says of agents' browsers right now. */
export interface SiteRules {
  /** Some sites are asked for first. */
  active(browserId: string): boolean;
  open(browserId: string, site: string): boolean;
  /** It works for others than the owner, whom no public name may lead into the owner's own network. */
  publicOnly(browserId: string): boolean;
  /** Whether links that came by mail are known here, so that pages may not lead on to them. */
  knowsMailed(): boolean;
  isMailed(url: string): boolean;
}

/** A person who has the browser in their hands. */
interface Holder {
  isThere(): boolean;
  /** The only one on which they may be. */
  site(): ShownSite;
  tell(text: string): void;
}

/**
 * In Secure mode, and in turns for colleagues, keeps the tabs of an agent's browser on the sites that are open to it, wherever a page tries to go:
 * by a link, a form, a script, a redirect or a new tab. While a person holds it who was shown one site, they stay there, in
 * every mode, and no page leads an agent on to a link that came by mail. The browser itself tells of each document before it asks for
 * it, that of a tab which nobody has seen yet among them.
 */
export class SiteGuard {
  /**
   * By tab, the hosts that it was let through to: a sign-in redirects to where it began, while a link leads to none but the
   * last. The address that the browser gives for a tab may already be the one to be judged.
   */
  readonly #been = new Map<string, readonly string[]>();
  readonly #arriving = new Set<Promise<void>>();
  #forbids?: Promise<void>;
  #devtools?: CDPSession;
  #isKeptOutside = false;

  constructor(
    private readonly session: BrowserSession,
    private readonly rules: SiteRules,
    private readonly person: Holder,
  ) {}

  async install(): Promise<void> {
    const { context } = this.session;
    const devtools = await browserSession(context);
    const { targetInfos } = await devtools.send('Target.getTargets');
    for (const { targetId, url } of targetInfos) this.#letThrough(targetId, urlHost(url));
    devtools.on('Fetch.requestPaused', ({ requestId, frameId, request, redirectedRequestId }) => {
      this.#judge(devtools, frameId, { url: request.url, isRedirect: redirectedRequestId !== undefined })
        .then((errorReason) =>
          errorReason
            ? devtools.send('Fetch.failRequest', { requestId, errorReason })
            : devtools.send('Fetch.continueRequest', { requestId }),
        )
        // The tab is gone.
        .catch(() => {});
    });
    context.on('response', (response) => {
      if (!response.request().isNavigationRequest()) return;
      const check = this.#judgeServer(response).finally(() => this.#arriving.delete(check));
      this.#arriving.add(check);
    });
    const patterns = [{ urlPattern: '*', resourceType: 'Document' as const, requestStage: 'Request' as const }];
    await devtools.send('Fetch.enable', { patterns });
    this.#devtools = devtools;
  }

  /** A worker would answer for its site without a request that could be held. */
  async forbidWorkers(): Promise<void> {
    const keeps = this.rules.active(this.session.browserId) || this.person.site() !== undefined;
    if (keeps) this.#forbids ??= forbidWorkers(this.session.context);
    await this.#forbids;
  }

  /**
   * What a public page loads by itself, a WebSocket too, the browser judges by the address that it connects to: it asks
   * before one of this PC or its network. While the agent works for others, a yes that the person gave there once doesn't count.
   */
  async keepOutside(): Promise<void> {
    const keeps = this.#keepsOutside();
    if (keeps === this.#isKeptOutside || !this.#devtools) return;
    const devtools = this.#devtools;
    if (keeps) {
      const deny = (name: string) =>
        devtools.send('Browser.setPermission', { permission: { name }, setting: 'denied' });
      // A browser knows only the names of its time.
      await Promise.allSettled(innerNetworks.map(deny));
    } else await devtools.send('Browser.resetPermissions');
    this.#isKeptOutside = keeps;
  }

  /** Until every page that has just come is judged by its server. */
  async settled(): Promise<void> {
    await Promise.all(this.#arriving);
  }

  /** A name may lead elsewhere by the time that the browser asks for it: what counts is the address connected to. */
  async #judgeServer(response: Response): Promise<void> {
    const url = response.url();
    const site = urlHost(url);
    if (!site || !this.#keepsOutside()) return;
    const server = await response.serverAddr().catch(() => null);
    if (!server || !cameFromInside(url, { address: server.ipAddress, port: server.port })) return;
    this.session.ledInside = site;
    await response
      .frame()
      .page()
      .goto('about:blank')
      .catch(() => {});
  }

  /** Why the document may not load; nothing when it may. */
  async #judge(
    devtools: CDPSession,
    frame: string,
    { url, isRedirect }: { url: string; isRedirect: boolean },
  ): Promise<'Aborted' | 'BlockedByClient' | undefined> {
    const site = urlHost(url);
    if (!site) return undefined;
    const only = this.person.site();
    // A frame in front of the page would be another site to use, too.
    if (only !== undefined && site !== only) {
      this.person.tell(`${site} stays closed. ${onlySiteText(only)}`);
      // A new tab would stay in front of the page without anything in it.
      if (!this.#been.has(frame) && (await tabOf(devtools, frame))) {
        void devtools.send('Target.closeTarget', { targetId: frame }).catch(() => {});
      }
      return 'Aborted';
    }
    if (this.#keepsOutside() && (await leadsInside(site))) {
      this.session.ledInside = site;
      return 'BlockedByClient';
    }
    const tab = await tabOf(devtools, frame);
    if (!tab) return undefined;
    const { session, rules } = this;
    const been = this.#been.get(frame);
    const hosts = been ?? this.#been.get(tab.opener) ?? [];
    const near = [...session.passes.sites(), ...(isRedirect ? hosts : hosts.slice(-1))];
    // Whoever opened the address was asked about another one, and a script or a press about none.
    if (this.#isAgents() && !near.includes(site) && rules.isMailed(url)) {
      session.heldLink = url;
      return isRedirect || !been ? 'BlockedByClient' : 'Aborted';
    }
    if (!this.#guards() || near.includes(site) || rules.open(session.browserId, site)) {
      this.#letThrough(frame, site);
      return undefined;
    }
    session.held = site;
    // An error page would take the place of what the agent has written here; a new tab without one would stay unseen.
    return been === undefined ? 'BlockedByClient' : 'Aborted';
  }

  #letThrough(tab: string, site: string): void {
    if (!site) return;
    const been = [...(this.#been.get(tab) ?? []).filter((one) => one !== site), site].slice(-mostWaysBack);
    this.#been.delete(tab);
    this.#been.set(tab, been);
    keepNewest(this.#been, mostTabs);
  }

  #keepsOutside(): boolean {
    return this.#guards() && this.rules.publicOnly(this.session.browserId);
  }

  #guards(): boolean {
    return this.rules.active(this.session.browserId) && this.#isAgents();
  }

  #isAgents(): boolean {
    return this.session.personSteps === 0 && !this.person.isThere();
  }
}

function browserSession(context: BrowserContext): Promise<CDPSession> {
  const browser = context.browser();
  return browser ? browser.newBrowserCDPSession() : Promise.reject(new Error('The browser is closed.'));
}

/** Nothing for a frame within a page: it may load what it likes. */
async function tabOf(devtools: CDPSession, frame: string): Promise<{ opener: string } | undefined> {
  const found = await devtools.send('Target.getTargetInfo', { targetId: frame }).catch(() => undefined);
  return found?.targetInfo.type === 'page' ? { opener: found.targetInfo.openerId ?? '' } : undefined;
}

/** From now on pages can leave no worker in the browser, and those that are there go. */
async function forbidWorkers(context: BrowserContext): Promise<void> {
  await context.addInitScript(forbid);
  const frames = context.pages().flatMap((page) => page.frames());
  await waitAtMost(answerMs, Promise.allSettled(frames.map((frame) => frame.evaluate(forbid))));
  const page = context.pages()[0] ?? (await context.newPage());
  const devtools = await context.newCDPSession(page);
  const gone = new Promise<void>((resolve) => {
    devtools.on('ServiceWorker.workerRegistrationUpdated', async ({ registrations }) => {
      const left = registrations.filter(({ isDeleted }) => !isDeleted);
      await Promise.allSettled(left.map(({ scopeURL }) => devtools.send('ServiceWorker.unregister', { scopeURL })));
      resolve();
    });
  });
  await devtools.send('ServiceWorker.enable');
  await waitAtMost(answerMs, gone);
  await devtools.detach();
}
