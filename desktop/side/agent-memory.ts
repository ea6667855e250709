import { AgentView } from '../../common/browser/agent-view.ts';
import { isOpenIn } from '../../common/browser/open-web.ts';
import { type SideAgent, type SideRequest, workerOf } from '../../common/browser/side-request.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import type { Look } from './reading/compare-looks.ts';
import type { SideTab } from './session/side-tab.ts';

const mostKept = 64;

type Asking = Pick<SideRequest, 'agent' | 'web'>;

interface ShownPage {
  tab: string;
  page: string;
  at: number;
}

export function shownNow(tab: SideTab): ShownPage {
  return { tab: tab.id, page: pageIn(tab), at: Date.now() };
}

/** Many sites show another page in the same document. */
function pageIn({ doc, cdp }: SideTab): string {
  return `${doc} ${cdp.mainUrl}`;
}

/** What each agent knows of a tab. */
export class AgentMemory {
  readonly #looks = new Map<string, Look>();
  /** The page that the agent was told of last, and when. */
  readonly #told = new Map<string, Omit<ShownPage, 'tab'>>();

  lookOf({ agent }: Asking, tab: SideTab): Look | undefined {
    return this.#looks.get(keyOf(agent, tab.id));
  }

  keepLook({ agent }: Asking, tab: SideTab, look: Look): void {
    const key = keyOf(agent, tab.id);
    this.#looks.delete(key);
    this.#looks.set(key, look);
    keepNewest(this.#looks, mostKept);
  }

  noteTold({ agent }: Asking, { tab, page, at }: ShownPage): void {
    const key = keyOf(agent, tab);
    this.#told.delete(key);
    this.#told.set(key, { page, at });
    keepNewest(this.#told, mostKept);
  }

  /** Somebody works there, and the agent was told of nothing yet. */
  isUnread({ agent }: Asking, tab: SideTab): boolean {
    return tab.usedAt > 0 && !this.#told.has(keyOf(agent, tab.id));
  }

  /** Somebody else has brought another page there since the agent was told of one. */
  isOthersPage({ agent }: Asking, tab: SideTab): boolean {
    const told = this.#told.get(keyOf(agent, tab.id));
    return told !== undefined && told.page !== pageIn(tab) && tab.usedAt >= told.at;
  }

  /** What the agent may know of a tab: what was open to it in an earlier turn is not for that alone. */
  viewOf({ web }: Asking, { hidden }: Pick<SideTab, 'hidden'>): AgentView {
    return new AgentView(hidden, web && ((site) => isOpenIn(web, site)));
  }

  forget(tab: SideTab): void {
    const isOfTab = (key: string) => key.endsWith(`|${tab.id}`);
    for (const key of this.#looks.keys()) if (isOfTab(key)) this.#looks.delete(key);
    // The tab may only sleep, and the person be the one who wakes it.
    for (const [key, told] of this.#told) if (isOfTab(key)) this.#told.set(key, { ...told, page: '' });
  }

  /** An agent's id may be another one's by now. */
  clear(): void {
    this.#looks.clear();
    this.#told.clear();
  }
}

function keyOf(agent: SideAgent, tabId: string): string {
  return `${workerOf(agent)}|${tabId}`;
}
