import { hostOfPage } from '../../common/browser/agent-view.ts';
import { HiddenBySite } from '../../common/browser/hidden-by-site.ts';
import type { SideAnswer, SideTabLine } from '../../common/browser/side-answer.ts';
import { type SideRequest, workerOf } from '../../common/browser/side-request.ts';
import { retold, told, toldLines } from '../../common/browser/told-text.ts';
import { webSteps } from '../../common/browser/web-steps.ts';
import type { PickedElement } from '../../common/desktop/web-tab-record.ts';
import { errorText } from '../../common/errors.ts';
import { surfaceName } from '../../common/pointer/surface.ts';
import type { PointerActor } from '../../common/records/pointer.ts';
import { GLOBAL_SPACE } from '../../common/records/side-tabs.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import type { WebTab, WebTabs } from '../platform/web-tabs.ts';
import type { PersonTab, PersonTabs } from '../tabs/person-tabs.ts';
import { AgentMemory, shownNow } from './agent-memory.ts';
import { ClosedSiteError, OpenTab } from './guard/open-tab.ts';
import { SiteGuard } from './guard/site-guard.ts';
import { guardTab, openPage } from './open-page.ts';
import { signInText } from './reading/dialog-error.ts';
import { holdsUnsent } from './reading/holds-unsent.ts';
import type { PersonInput } from './session/person-input.ts';
import { SideError } from './session/side-error.ts';
import type { SideTab } from './session/side-tab.ts';
import type { PointerReport } from './show-motion.ts';
import { SideTabs } from './side-tabs.ts';
import type { SideWork } from './side-work.ts';
import { tabActions } from './tab-actions.ts';
import { validateSideRequest } from './waits/validate-side-request.ts';
import { cancelWork } from './waits/wait-for-page.ts';

interface Parts {
  /** Nothing while there is no window. */
  tabs(): PersonTabs | undefined;
  hold: WebTabs['holdDocuments'];
  /** Before this PC, not from another device. */
  personUses?(): void;
  /** To whoever watches elsewhere. */
  pointer(report: PointerReport): void;
  person(): PointerActor;
}

/** These move the tab, or could. */
const moving = ['act', 'eval'];
/** As the browser says it. */
const wentOn = /Cannot find context|Execution context was destroyed|navigated or closed/;

/**
 * The person's websites, for the agents of the company: they read and use the same tabs as the person, who always comes
 * first there.
 */
export class SideBrowser {
  readonly #work: SideWork;

  constructor(private readonly parts: Parts) {
    const { pointer, person, hold } = parts;
    const heard = {
      onPerson: (tab: SideTab, input: PersonInput, isHere: boolean) => {
        if (isHere) parts.personUses?.();
        this.#personActs(tab, input, isHere);
      },
      onPick: ({ id }: SideTab, picked: PickedElement | null) => parts.tabs()?.picked(id, picked),
    };
    const guard = new SiteGuard(hold);
    const memory = new AgentMemory();
    const tabs = new SideTabs(parts.tabs, heard, (tab) => {
      memory.forget(tab);
      void guard.release(tab);
    });
    this.#work = { tabs, guard, memory, pointer, person };
  }

  /** Never fails: the answer says what went wrong. */
  async call(given: unknown): Promise<SideAnswer> {
    try {
      const checked = validateSideRequest(given);
      if ('error' in checked) throw new SideError(checked.error);
      return await this.#answer(checked.request);
    } catch (error) {
      return refusal(error);
    }
  }

  /** Which page a tab has from now on; none once it is unloaded. */
  tab(id: string, web: WebTab | undefined): void {
    this.#work.tabs.follow(id, web);
  }

  /** For whoever watches a tab from another device. */
  watched(id: string): SideTab | undefined {
    return this.#work.tabs.watched(id);
  }

  /** The person uses the tab, here or from another device, and may go anywhere with it. */
  personUsed(id: string): void {
    const tab = this.#work.tabs.all.find((one) => one.id === id);
    if (!tab) return;
    tab.usedAt = Date.now();
    void this.#work.guard.release(tab);
  }

  /** The same for somebody who was shown one site of it. */
  async guestUses(tab: SideTab, site: string): Promise<void> {
    tab.usedAt = tab.othersAt = Date.now();
    await this.#work.guard.keepOn(tab, site);
  }

  usedAt(id: string): number {
    return this.#work.tabs.all.find((one) => one.id === id)?.usedAt ?? 0;
  }

  isPersons(id: string): boolean {
    const tab = this.#work.tabs.all.find((one) => one.id === id);
    return !tab?.othersAt || tab.usedAt > tab.othersAt;
  }

  writtenAt(id: string): number {
    return this.#work.tabs.all.find((one) => one.id === id)?.writtenAt ?? 0;
  }

  isOnlyCopy(id: string): boolean {
    return this.#work.tabs.all.find((one) => one.id === id)?.isOnlyCopy ?? true;
  }

  async holdsUnsent(id: string): Promise<boolean> {
    const tab = this.#work.tabs.all.find((one) => one.id === id);
    return tab !== undefined && holdsUnsent(tab);
  }

  /** Turns the person's element picker on or off. Gives whether the page took it. */
  async pick(id: string, on: boolean): Promise<boolean> {
    const tab = this.#work.tabs.all.find((one) => one.id === id);
    const isTaken = (await tab?.setPicking(on)) ?? false;
    if (on && !isTaken) this.parts.tabs()?.picked(id, null);
    return isTaken;
  }

  /** Their ids may have changed: what one of them was let see is not for another. */
  forgetAgents(): void {
    this.#work.memory.clear();
    this.#work.tabs.forgetAgents();
  }

  dispose(): void {
    this.#work.tabs.dispose();
  }

  async #answer(request: SideRequest): Promise<SideAnswer> {
    const { action } = request;
    if (action === 'tabs') return listTabs(request, this.#work);
    if (action === 'open') return openPage(request, this.#work);
    if (action === 'close') {
      await closeTab(request, this.#work);
      return listTabs(request, this.#work);
    }
    const { tabs, guard, memory } = this.#work;
    if (request.wait?.cancel) {
      // The person may look at another tab by now, and the agent's be on a site that is closed to it.
      for (const tab of tabs.reached(request)) cancelWork(tab, workerOf(request.agent));
      return { ok: true };
    }
    const [first] = request.steps ?? [];
    const leaves = first && webSteps[first.action].by === 'address';
    let tab = tabs.choose(request);
    OpenTab.requireSite(tab, request, memory);
    if (leaves) tab = await tabs.chooseToLeave(request);
    const signIn = signInText(tab);
    if (signIn) return { ok: false, tab: tab.id, error: signIn };
    await tab.cdp.ready();
    if (moving.includes(action) || guard.isOn(tab)) await guardTab(tab, request, this.#work);
    const open = await OpenTab.enter(tab, request, memory);
    const before = shownNow(tab);
    const answer = await tabActions[action](open, request, this.#work);
    // These read anew what has changed meanwhile.
    const shown = action === 'act' || action === 'snapshot' ? shownNow(tab) : before;
    // Its steps may have led anywhere.
    const refused = await OpenTab.enter(tab, request, memory).then(
      () => undefined,
      (error: unknown) =>
        error instanceof SideError ? error : new SideError(`The page did not answer after that (${errorText(error)}).`),
    );
    if (refused) return withoutPage(answer, refused);
    // The others are for the runtime, which prepares a step or a picture by them.
    if (action !== 'describe' && action !== 'texts' && !request.forStep) memory.noteTold(request, shown);
    return answer;
  }

  #personActs(tab: SideTab, { action, x, y, target }: PersonInput, isHere: boolean): void {
    const { tabs, guard, pointer, person } = this.#work;
    tabs.lastUsed = tab.id;
    if (action === 'click' || action === 'type') {
      if (isHere || !guard.isKept(tab)) void guard.release(tab);
      this.parts.tabs()?.keep(tab.id);
    }
    if (x === undefined || y === undefined) return;
    pointer({ surface: surfaceName('side', tab.id), actor: person(), x, y, action, ...(target && { target }) });
  }
}

/** What the steps have done stays told; where they led is not for the agent. */
function withoutPage({ ok, tab, done }: SideAnswer, refused: SideError): SideAnswer {
  const message = retold(() => refused.message);
  return {
    ok: ok && done !== undefined,
    tab,
    done,
    ...(refused instanceof ClosedSiteError && { closedSite: refused.site }),
    ...(done ? { changes: message } : { error: message }),
  };
}

function refusal(error: unknown): SideAnswer {
  if (!(error instanceof SideError)) {
    const text = firstChars(errorText(error), 200);
    const told = wentOn.test(text)
      ? 'The page went on to another one meanwhile – try again.'
      : `The side browser could not do that (${text}).`;
    return { ok: false, error: retold(() => told) };
  }
  return {
    ok: false,
    error: retold(() => error.message),
    ...(error instanceof ClosedSiteError && { closedSite: error.site, ...(error.isFrame && { closedFrame: true }) }),
    ...(error.personActive && { personActive: true }),
  };
}

/** The tabs of a space. Of a site that is not open to the agent it learns the name alone. */
function listTabs(request: SideRequest, work: SideWork): SideAnswer {
  const { space = GLOBAL_SPACE } = request;
  const { inWindow } = work.tabs;
  const shownId = inWindow.shownIn(space);
  const lines = inWindow
    .list()
    .filter((tab) => tab.space === space)
    .map((tab): SideTabLine => {
      const { id, title, by } = tab;
      const { view, page } = lookAt(tab, request, work);
      // Who wrote a page without a site may be known only to the page.
      const isKnown = !view.isLimited || page.some(hostOfPage);
      return {
        id,
        url: view.address(page),
        title: isKnown ? view.text(title, page) : told``,
        active: id === shownId,
        ...(by && { by: by.name || by.id }),
      };
    });
  const texts = lines.map(({ id, url, title, active, by }) => {
    const start = retold(() => `${id}${active ? ' (the person looks at it)' : ''}`);
    return told`${start} · ${title || told`(no title)`} · ${url}${retold(() => (by ? ` · opened by ${by}` : ''))}`;
  });
  return { ok: true, tabs: lines, text: toldLines(texts) || told`This browser has no open tab.` };
}

/** An agent closes what it may see, and what it opened itself while the person left it alone. */
async function closeTab(request: SideRequest, work: SideWork): Promise<void> {
  const { inWindow, all } = work.tabs;
  const tab = inWindow.list().find(({ id }) => id === request.tab);
  if (!tab) throw new SideError(`There is no side-browser tab ${request.tab} – list the tabs (action tabs).`);
  const isOwn = tab.by?.id === request.agent.id && !all.find(({ id }) => id === tab.id)?.personAt;
  const { view, page } = lookAt(tab, request, work);
  const closed = isOwn ? undefined : view.closedSite(page);
  if (closed) throw new ClosedSiteError(closed);
  if (await inWindow.close(tab.id, isOwn)) return;
  throw new SideError('This page holds something that is not sent yet, so only the person can close its tab.');
}

/** Without asking the page, which may hang or not be loaded. */
function lookAt({ id, url }: PersonTab, request: SideRequest, { tabs, memory }: SideWork) {
  const { cdp, hidden = new HiddenBySite() } = tabs.all.find((tab) => tab.id === id) ?? {};
  return { view: memory.viewOf(request, { hidden }), page: [url, ...(cdp?.pathOf(cdp.mainFrame) ?? [])] };
}
