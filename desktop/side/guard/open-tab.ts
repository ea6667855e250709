import type { AgentView } from '../../../common/browser/agent-view.ts';
import { heldFrameText } from '../../../common/browser/held-site.ts';
import { type SideRequest, workerOf } from '../../../common/browser/side-request.ts';
import { type ToldText, told } from '../../../common/browser/told-text.ts';
import { asText } from '../../../common/json.ts';
import type { AgentMemory } from '../agent-memory.ts';
import type { DevtoolsSession } from '../session/devtools-session.ts';
import { SideError } from '../session/side-error.ts';
import type { SideTab } from '../session/side-tab.ts';

export class ClosedSiteError extends SideError {
  constructor(
    readonly site: string,
    readonly isFrame = false,
  ) {
    super(isFrame ? heldFrameText(site) : `This tab shows ${site}, a site that is not open to me in Secure mode.`);
  }
}

const look = `[document.querySelector('meta[name="tamsel-hosted"]') !== null, document.title]`;
const ownPageText =
  'This tab shows Tamsel itself, where the person decides about my own steps. I neither read nor use it there; my tools do the same, and what only the person may do I ask them for.';

type Asking = Pick<SideRequest, 'agent' | 'web'>;

/**
 * A tab that shows what an agent may know of. Whatever reads its page for the agent, acts there or puts another page in its
 * place needs one, and there is no other way to it than `enter`.
 */
export class OpenTab {
  private constructor(
    readonly tab: SideTab,
    readonly view: AgentView,
    readonly worker: string,
    /** The window may still have that of the page before. */
    private readonly heading: string,
  ) {}

  /** For what is done to a page that may answer nothing, and hardly touches it. */
  static requireSite(tab: SideTab, request: Asking, memory: Pick<AgentMemory, 'viewOf'>): AgentView {
    const view = memory.viewOf(request, tab);
    const closed = view.closedSite(tab.cdp.pathOf(tab.cdp.mainFrame));
    if (closed) throw new ClosedSiteError(closed);
    return view;
  }

  /**
   * Fails where the agent may neither read nor act. The tab may have come there by ways that nothing holds back, such as its
   * history or the person's own hand, so it is entered at each step, and again before the agent reads what came of it.
   */
  static async enter(tab: SideTab, request: Asking, memory: Pick<AgentMemory, 'viewOf'>): Promise<OpenTab> {
    OpenTab.requireSite(tab, request, memory);
    const { cdp } = tab;
    // While a page asks something it answers nothing else, and ours never does.
    const [isOurs, title] = tab.dialog ? [] : ((await cdp.inWorld(look)) as [boolean, string]);
    // There an agent could answer in the person's place, whichever PC's page it is.
    if (isOurs) throw new SideError(ownPageText);
    return new OpenTab(tab, OpenTab.requireSite(tab, request, memory), workerOf(request.agent), asText(title));
  }

  /** A text of the page itself. */
  text(text: string): ToldText {
    const { cdp } = this.tab;
    return this.view.text(text, cdp.pathOf(cdp.mainFrame));
  }

  get title(): ToldText {
    return this.text(this.heading);
  }

  /** Why something failed, which may name parts of the page. */
  failure(text: string): ToldText {
    return this.text(text) || told`The page has moved on to a site that is not open to me.`;
  }

  /** The site that keeps the agent from a frame in the page. */
  closedFrame(session: DevtoolsSession, frame: string): string | undefined {
    return this.view.isLimited ? this.view.closedSite(session.pathOf(frame)) : undefined;
  }

  requireFrame(session: DevtoolsSession, frame: string): void {
    const site = this.closedFrame(session, frame);
    if (site) throw new ClosedSiteError(site, true);
  }
}
