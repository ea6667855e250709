import { AgentView } from '../../common/browser/agent-view.ts';
import { isOpenIn } from '../../common/browser/open-web.ts';
import type { SideRequest } from '../../common/browser/side-request.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import type { Look } from './reading/compare-looks.ts';
import type { SideTab } from './session/side-tab.ts';

const mostKept = 64;
/** As no page is numbered. */
const goneDoc = -1;

type Asking = Pick<SideRequest, 'agent' | 'web'>;

interface ShownPage {
  tab: string;
  doc: number;
  at: number;
}

export function shownNow({ id, doc }: SideTab): ShownPage {
  return { tab: id, doc, at: Date.now() };
}

/** What each agent knows of a tab. */
export class AgentMemory {
  readonly #looks = new Map<string, Look>();
  /** The document that the agent was told of last, and when. */
  readonly #told = new Map<string, Omit<ShownPage, 'tab'>>();

  lookOf({ agent }: Asking, tab: SideTab): Look | undefined {
    return this.#looks.get(keyOf(agent.id, tab.id));
  }

  keepLook({ agent }: Asking, tab: SideTab, look: Look): void {
    const key = keyOf(agent.id, tab.id);
    this.#looks.delete(key);
    this.#looks.set(key, look);
    keepNewest(this.#looks, mostKept);
  }

  noteTold({ agent }: Asking, { tab, doc, at }: ShownPage): void {
    const key = keyOf(agent.id, tab);
    this.#told.delete(key);
    this.#told.set(key, { doc, at });
    keepNewest(this.#told, mostKept);
  }

  /** Somebody else has brought another page there since the agent was told of one. */
  isOthersPage({ agent }: Asking, { id, doc, usedAt }: SideTab): boolean {
    const told = this.#told.get(keyOf(agent.id, id));
    return told !== undefined && told.doc !== doc && usedAt >= told.at;
  }

  /** What the agent may know of a tab: what was open to it in an earlier turn is not for that alone. */
  viewOf({ web }: Asking, { hidden }: Pick<SideTab, 'hidden'>): AgentView {
    return new AgentView(hidden, web && ((site) => isOpenIn(web, site)));
  }

  forget(tab: SideTab): void {
    const isOfTab = (key: string) => key.endsWith(`|${tab.id}`);
    for (const key of this.#looks.keys()) if (isOfTab(key)) this.#looks.delete(key);
    // The tab may only sleep, and the person be the one who wakes it.
    for (const [key, told] of this.#told) if (isOfTab(key)) this.#told.set(key, { ...told, doc: goneDoc });
  }

  /** An agent's id may be another one's by now. */
  clear(): void {
    this.#looks.clear();
    this.#told.clear();
  }
}

function keyOf(agentId: string, tabId: string): string {
  return `${agentId}|${tabId}`;
}
