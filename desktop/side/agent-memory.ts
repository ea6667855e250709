import { AgentView } from '../../common/browser/agent-view.ts';
import { isOpenIn } from '../../common/browser/open-web.ts';
import type { SideRequest } from '../../common/browser/side-request.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import { urlHost } from '../../common/web-hosts.ts';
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

  /** What the agent may know of a tab. */
  viewOf({ agent, web }: Asking, { id, hidden }: Pick<SideTab, 'id' | 'hidden'>): AgentView {
    const { sites = [] } = this.#memories.get(keyOf(agent.id, id)) ?? {};
    return new AgentView(hidden, web && ((site) => isOpenIn({ ...web, sites: [...web.sites, ...sites] }, site)));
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
