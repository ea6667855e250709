import type { SideRequest } from '../../common/browser/side-request.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import { domainAllowed, urlHost } from '../../common/web-hosts.ts';
import type { Look } from './reading/compare-looks.ts';
import type { SideTab } from './session/side-tab.ts';

const mostKept = 64;

interface Memory {
  look?: Look;
  /** Sites that the agent was let through to in this tab. */
  sites: string[];
}

type Asking = Pick<SideRequest, 'agent' | 'web'>;

/** What each agent knows of a tab. */
export class AgentMemory {
  readonly #memories = new Map<string, Memory>();

  lookOf({ agent }: Asking, tab: SideTab): Look | undefined {
    return this.#memories.get(keyOf(agent.id, tab.id))?.look;
  }

  keepLook({ agent }: Asking, tab: SideTab, look: Look): void {
    this.#of(agent.id, tab).look = look;
  }

  letIn({ agent }: Asking, tab: SideTab, address: string): void {
    this.#of(agent.id, tab).sites.push(urlHost(address));
  }

  /** The site that the tab shows, when the agent may not see it. The person may have gone there, or the page by itself. */
  async closedSite(asking: Asking, { id, cdp, dialog }: SideTab): Promise<string | undefined> {
    const { mainUrl } = cdp;
    // A page without an address of the web, such as a bank's window for printing, is of the site that wrote it.
    const isKnown = !asking.web || siteOf(mainUrl) !== '' || dialog !== undefined;
    const address = isKnown ? mainUrl : String(await cdp.inWorld('origin'));
    return this.isClosed(asking, id, address) ? siteOf(address) : undefined;
  }

  isClosed({ agent, web }: Asking, tabId: string, address: string): boolean {
    const site = siteOf(address);
    const { sites = [] } = this.#memories.get(keyOf(agent.id, tabId)) ?? {};
    return Boolean(web && site && !domainAllowed([...web.sites, ...sites], site));
  }

  forget(tab: SideTab): void {
    for (const key of this.#memories.keys()) if (key.endsWith(`|${tab.id}`)) this.#memories.delete(key);
  }

  /** An agent's id may be another one's by now. */
  clear(): void {
    this.#memories.clear();
  }

  #of(agentId: string, tab: SideTab): Memory {
    const key = keyOf(agentId, tab.id);
    const memory = this.#memories.get(key) ?? { sites: [] };
    this.#memories.delete(key);
    this.#memories.set(key, memory);
    keepNewest(this.#memories, mostKept);
    return memory;
  }
}

function keyOf(agentId: string, tabId: string): string {
  return `${agentId}|${tabId}`;
}

/** Empty for an address that is of no site. */
export function siteOf(address: string): string {
  return address === 'null' ? '' : urlHost(address.replace(/^blob:/, ''));
}
