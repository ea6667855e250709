import { attempt } from '../../common/attempt.ts';
import { type SideRequest, workerOf } from '../../common/browser/side-request.ts';
import { GLOBAL_SPACE } from '../../common/records/side-tabs.ts';
import type { WebTab } from '../platform/web-tabs.ts';
import type { PersonTabs } from '../tabs/person-tabs.ts';
import { SideError } from './session/side-error.ts';
import type { SideTab } from './session/side-tab.ts';
import { type SideTabListeners, SideTabSession } from './session/side-tab-session.ts';

const none = 'The side browser is not available right now.';

type ChoiceOfTab = Pick<SideRequest, 'agent' | 'tab' | 'stays' | 'space'>;

interface Session {
  web: WebTab;
  tab: SideTab;
  hasCrashed: boolean;
}

/** The tabs that agents and other devices have touched, and which of them an agent means. */
export class SideTabs {
  readonly #sessions = new Map<string, Session>();
  /** By agent and space, the tab that the agent named or opened last. */
  readonly #chosen = new Map<string, string>();
  /** In which the person acted last. */
  lastUsed?: string;

  constructor(
    private readonly personTabs: () => PersonTabs | undefined,
    private readonly listeners: SideTabListeners,
    private readonly gone: (tab: SideTab) => void,
  ) {}

  get inWindow(): PersonTabs {
    const tabs = this.personTabs();
    if (!tabs) throw new SideError(none);
    return tabs;
  }

  get all(): SideTab[] {
    return [...this.#sessions.values()].map(({ tab }) => tab);
  }

  /** The tab's page is another one now, or gone. */
  follow(id: string, web: WebTab | undefined): void {
    const known = this.#sessions.get(id);
    if (known && known.web !== web) {
      this.#sessions.delete(id);
      this.gone(known.tab);
      known.tab.dispose();
    }
    if (web)
      this.sessionOf(id, web)
        .cdp.ready()
        .catch(() => {});
  }

  sessionOf(id: string, web: WebTab): SideTab {
    const known = this.#sessions.get(id);
    if (known?.web === web && !known.hasCrashed) return known.tab;
    if (known) this.follow(id, undefined);
    const session: Session = { web, tab: new SideTabSession(id, web, this.listeners), hasCrashed: false };
    this.#sessions.set(id, session);
    // What comes in the page's place was told nothing yet.
    const stop = web.onChange((what) => {
      if (what === 'gone') session.hasCrashed = true;
      if (!session.hasCrashed || web.state.gone) return;
      stop();
      if (this.#sessions.get(id) === session) this.follow(id, web);
    });
    return session.tab;
  }

  /** For somebody who only watches; nothing when it is not open. */
  watched(id: string): SideTab | undefined {
    const web = attempt(() => this.personTabs()?.page(id, { watching: true }));
    return web && web.state.gone !== 'closed' ? this.sessionOf(id, web) : undefined;
  }

  /** The tab that the agent names; else the one it works in, or what the person shows it. */
  choose({ agent, tab: named, stays, space = GLOBAL_SPACE }: ChoiceOfTab): SideTab {
    const { inWindow } = this;
    const pages = inWindow.list();
    const here = pages.filter((page) => page.space === space).map(({ id }) => id);
    const key = `${workerOf(agent)}|${space}`;
    const shown = [inWindow.shownIn(space), inWindow.lastShownIn(space)];
    const candidates = [this.#chosen.get(key), ...shown, this.lastUsed, here[0]];
    const id = named ?? candidates.find((one) => one !== undefined && here.includes(one));
    if (id === undefined) throw new SideError('This browser has no open tab – open a page first (action open).');
    if (!pages.some((page) => page.id === id)) {
      throw new SideError(`There is no side-browser tab ${id} – list the tabs (action tabs).`);
    }
    const web = inWindow.page(id);
    if (!web || web.state.gone === 'closed') {
      throw new SideError(`The tab ${id} cannot be reached right now – try again.`);
    }
    if (named !== undefined && !stays) this.#chosen.set(key, id);
    return this.sessionOf(id, web);
  }

  /** A page that hangs answers nothing, not even whether the agent may be there, so it is freed first. */
  async chooseToLeave(request: ChoiceOfTab): Promise<SideTab> {
    await this.choose(request).cdp.tab.free();
    // Its process may have ended, and another page be in its place.
    return this.choose(request);
  }

  /** Where the agent may be at work: in the tab that it names, else in any of the space. */
  reached({ tab: named, space = GLOBAL_SPACE }: Pick<SideRequest, 'tab' | 'space'>): SideTab[] {
    const there = this.inWindow.list().filter((page) => page.space === space);
    return this.all.filter(({ id }) => (named === undefined ? there.some((page) => page.id === id) : id === named));
  }

  forgetAgents(): void {
    this.#chosen.clear();
  }

  dispose(): void {
    for (const id of [...this.#sessions.keys()]) this.follow(id, undefined);
  }
}
