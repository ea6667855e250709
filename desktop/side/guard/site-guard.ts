import { hostOfPage } from '../../../common/browser/agent-view.ts';
import { heldSiteText } from '../../../common/browser/held-site.ts';
import { isOpenIn, type OpenWeb } from '../../../common/browser/open-web.ts';
import { isOnSite } from '../../../common/browser/shown-site.ts';
import { SitePasses } from '../../../common/browser/site-passes.ts';
import { retold, type ToldText } from '../../../common/browser/told-text.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { AskedDocument, WebTabs } from '../../platform/web-tabs.ts';
import type { SideTab } from '../session/side-tab.ts';

const mostTabs = 1000;
/** Some sign-ins lead over several hosts. */
const mostWaysBack = 8;

interface GuardedTab {
  web: OpenWeb;
  /** Somebody uses it who was shown this site alone: it goes nowhere else, nor does any frame in it. */
  only?: string;
  /** Let through since its agent was, by a step that runs now. */
  passes: SitePasses;
  /** Missing for a tab that a page has opened and no agent works in yet. */
  tab?: SideTab;
  /** The hosts that it was let through to: a sign-in leads back to where it began. */
  been: readonly string[];
  /** Whose page opened it: the agent there hears what is held back here. */
  opener?: GuardedTab;
  held?: string;
}

/**
 * Keeps the tabs in which agents work on the sites that are open to them, wherever a page tries to go. A person who uses
 * such a tab may go anywhere, unless one site was shown to them; the agent's next step guards it again.
 */
export class SiteGuard {
  readonly #tabs = new Map<string, GuardedTab>();
  #isHolding = false;

  constructor(private readonly hold: WebTabs['holdDocuments']) {}

  isOn(tab: SideTab): boolean {
    return this.#tabs.has(tab.cdp.mainFrame);
  }

  /** Without `web`, the tab may go anywhere. */
  async set(tab: SideTab, web?: OpenWeb): Promise<void> {
    return web ? this.#guard(tab, { web }) : this.release(tab);
  }

  /** For whoever isn't the owner, until the owner or an agent uses the tab. */
  keepOn(tab: SideTab, only: string): Promise<void> {
    return this.#guard(tab, { web: { sites: [] }, only });
  }

  isKept(tab: SideTab): boolean {
    return this.#tabs.get(tab.cdp.mainFrame)?.only !== undefined;
  }

  async #guard(tab: SideTab, rule: Pick<GuardedTab, 'web' | 'only'>): Promise<void> {
    const { mainFrame, mainUrl } = tab.cdp;
    const known = this.#tabs.get(mainFrame) ?? { passes: new SitePasses(), been: [hostOfPage(mainUrl)] };
    this.#tabs.delete(mainFrame);
    this.#tabs.set(mainFrame, Object.assign(known, { only: undefined, ...rule, tab }));
    keepNewest(this.#tabs, mostTabs);
    try {
      // A worker would answer for its site without a request that could be held.
      await tab.cdp.send('Network.setBypassServiceWorker', { bypass: true });
      await this.#follow();
    } catch (error) {
      this.#tabs.delete(mainFrame);
      throw error;
    }
  }

  async release(tab: SideTab): Promise<void> {
    if (!this.#tabs.delete(tab.cdp.mainFrame)) return;
    await Promise.allSettled([tab.cdp.send('Network.setBypassServiceWorker', { bypass: false }), this.#follow()]);
  }

  /** The agent was let through to this address. Counts until the returned function is called. */
  pass(tab: SideTab, address: string): () => void {
    return this.#tabs.get(tab.cdp.mainFrame)?.passes.pass(address) ?? (() => {});
  }

  /** What to tell the agent of a site that was held back since this was last asked. */
  takeHeld(tab: SideTab): ToldText | '' {
    const guarded = this.#tabs.get(tab.cdp.mainFrame);
    if (!guarded?.held) return '';
    const { held } = guarded;
    guarded.held = undefined;
    return retold(() => heldSiteText(held));
  }

  readonly #mayLoad = ({ frame, opener, url, isInner }: AskedDocument): boolean => {
    if (isInner) return this.#mayFrameLoad(frame, url);
    const guarded = this.#tabs.get(frame) ?? this.#openedBy(opener, frame);
    const site = urlHost(url);
    if (!guarded || !site) return true;
    const { web, only, passes, tab, been } = guarded;
    if (only !== undefined) return isOnSite(url, only);
    const near = [...passes.sites(), ...been, ...(tab ? [hostOfPage(tab.cdp.mainUrl)] : [])];
    if (near.includes(site) || isOpenIn(web, site)) {
      guarded.been = [...been.filter((one) => one !== site), site].slice(-mostWaysBack);
      return true;
    }
    for (let one: GuardedTab | undefined = guarded; one; one = one.opener) one.held = site;
    return false;
  };

  #mayFrameLoad(frame: string, url: string): boolean {
    const kept = [...this.#tabs.values()].find(({ only, tab }) => only !== undefined && tab?.cdp.sessionOf(frame));
    return !kept || !urlHost(url) || isOnSite(url, kept.only);
  }

  /** A page that may not go somewhere opens no tab that may. */
  #openedBy(frame: string | undefined, opened: string): GuardedTab | undefined {
    const opener = frame === undefined ? undefined : this.#tabs.get(frame);
    if (!opener) return undefined;
    const { web, only, tab } = opener;
    const been = [...opener.been, ...(tab ? [hostOfPage(tab.cdp.mainUrl)] : [])];
    const guarded = { web, only, passes: new SitePasses(), been, opener };
    this.#tabs.set(opened, guarded);
    keepNewest(this.#tabs, mostTabs);
    return guarded;
  }

  async #follow(): Promise<void> {
    const holds = this.#tabs.size > 0;
    if (holds === this.#isHolding) return;
    this.#isHolding = holds;
    await this.hold(holds ? this.#mayLoad : undefined).catch((error: unknown) => {
      this.#isHolding = !holds;
      throw error;
    });
  }
}
