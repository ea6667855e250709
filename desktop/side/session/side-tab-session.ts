import { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import type { PickedElement } from '../../../common/desktop/web-tab-record.ts';
import { asNumber, asObject, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { WebTab } from '../../platform/web-tabs.ts';
import { ConsoleLog } from '../logs/console-log.ts';
import { NetworkLog } from '../logs/network-log.ts';
import { reportBinding } from '../page/side-page-script.ts';
import { learnHidden } from '../reading/hidden-fields.ts';
import { AgentInput } from './agent-input.ts';
import { DevtoolsSession } from './devtools-session.ts';
import { pickedElement } from './picked-element.ts';
import type { PageDialog, SideTab } from './side-tab.ts';

/** What the person did in a page. */
export interface PersonInput {
  action: 'click' | 'type' | 'scroll' | 'move';
  /** In a frame of the page. */
  frame: boolean;
  /** Of the page itself only. */
  x?: number;
  y?: number;
  target?: { role?: string; name?: string; selector?: string };
}

export interface SideTabListeners {
  onPerson(tab: SideTab, input: PersonInput): void;
  /** The person pointed at an element, or left the picker. */
  onPick(tab: SideTab, picked: PickedElement | null): void;
}

const longestReport = 4000;
const longestHidden = 1_000_000;
/** A viewer's input reaches the page so soon. */
const viewerMs = 1000;

/** What a tab's page says of itself, and who uses it. */
export class SideTabSession implements SideTab {
  readonly cdp: DevtoolsSession;
  readonly hidden = new HiddenBySite();
  readonly console: ConsoleLog;
  readonly network: NetworkLog;
  readonly refs = new Map<string, { role: string; name: string }>();
  readonly cursors = new Map<string, Point>();
  doc = 0;
  answersForm = false;
  navigating = false;
  domReady = false;
  dialog?: PageDialog;
  usedAt = 0;
  personAt = 0;
  watcherAt = 0;
  watcherView?: { width: number; height: number };
  localPress?: () => void;
  readonly #agentInput = new AgentInput();
  readonly #listeners = new Set<() => void>();
  readonly #mutationListeners = new Set<() => void>();
  /** How the last document of the top frame was asked for. */
  #request = { loader: '', method: 'GET' };
  #watchers = 0;
  #picking = false;
  #picks = 0;
  #holds = 0;
  #held: Promise<unknown> = Promise.resolve();

  constructor(
    readonly id: string,
    tab: WebTab,
    private readonly heard: SideTabListeners,
  ) {
    this.cdp = new DevtoolsSession(tab);
    this.console = new ConsoleLog(this.cdp);
    this.network = new NetworkLog(this.cdp);
    this.#hearPage();
    this.#hearLoading();
    this.cdp.onAll('Runtime.bindingCalled', ({ name, payload, executionContextId }, session) => {
      if (name === reportBinding && typeof payload === 'string') this.#told(payload, session, executionContextId);
    });
  }

  personActive(withinMs = 2000): boolean {
    return Date.now() - this.personAt < withinMs;
  }

  async refreshHidden(): Promise<void> {
    await learnHidden(this.cdp, this.hidden);
  }

  onEvent(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  onMutation(listener: () => void): () => void {
    this.#mutationListeners.add(listener);
    return () => void this.#mutationListeners.delete(listener);
  }

  watch(on: boolean): void {
    const before = this.#watchers;
    this.#watchers = Math.max(0, before + (on ? 1 : -1));
    if (before > 0 === this.#watchers > 0) return;
    for (const session of this.cdp.all()) for (const frame of session.worlds.frames) this.#tellWatch(session, frame);
  }

  agentSends(what: string): (answered: boolean) => void {
    return this.#agentInput.begin(what);
  }

  async setPicking(on: boolean): Promise<boolean> {
    const change = ++this.#picks;
    this.#picking = on;
    const taken = await this.#applyPicking();
    if (on && !taken && change === this.#picks) this.#picking = false;
    return taken;
  }

  async holdPicking(hold: boolean): Promise<void> {
    const before = this.#holds;
    this.#holds = Math.max(0, before + (hold ? 1 : -1));
    if (this.#picking && before > 0 !== this.#holds > 0) this.#held = this.#applyPicking();
    if (hold) await this.#held;
  }

  dispose(): void {
    this.#listeners.clear();
    this.#mutationListeners.clear();
    this.cdp.dispose();
  }

  #hearPage(): void {
    this.cdp.on('Page.javascriptDialogOpening', ({ type, message }) => {
      this.dialog = { type: asText(type) || 'alert', message: firstChars(asText(message), 300) };
      this.#kick();
    });
    this.cdp.on('Page.javascriptDialogClosed', () => {
      this.dialog = undefined;
      this.#kick();
    });
    this.cdp.onAll('Runtime.executionContextCreated', ({ context }, session) => {
      const world = asObject(context).id;
      const frame = session.worlds.frameOf(world);
      if (frame && this.#watchers > 0) this.#tellWatch(session, frame);
      if (this.#picking && this.cdp.isTopWorld(world) && session === this.cdp) void this.#applyPicking();
    });
  }

  #hearLoading(): void {
    const set = (navigating: boolean) => () => {
      this.navigating = navigating;
      this.domReady = !navigating;
      this.#kick();
    };
    const ofPage = (act: () => void) => (params: JsonObject) => {
      if (params.frameId === this.cdp.mainFrame) act();
    };
    this.cdp.on('Page.frameStartedLoading', ofPage(set(true)));
    this.cdp.on('Page.frameStoppedLoading', ofPage(set(false)));
    this.cdp.on('Page.domContentEventFired', set(false));
    this.cdp.on('Page.loadEventFired', set(false));
    this.cdp.on(
      'Page.navigatedWithinDocument',
      ofPage(() => this.#kick()),
    );
    this.cdp.on('Page.frameNavigated', ({ frame }) => {
      const { parentId, loaderId } = asObject(frame);
      if (parentId) return;
      this.doc++;
      this.domReady = false;
      this.refs.clear();
      this.dialog = undefined;
      this.answersForm = this.#request.loader === loaderId && this.#request.method !== 'GET';
      this.#kick();
    });
    this.cdp.onAll('Network.requestWillBeSent', ({ type, frameId, loaderId, request }) => {
      if (type === 'Document' && frameId === this.cdp.mainFrame) {
        this.#request = { loader: asText(loaderId), method: asText(asObject(request).method) };
      }
      this.#kick();
    });
    for (const ended of ['Network.loadingFinished', 'Network.loadingFailed']) this.cdp.onAll(ended, () => this.#kick());
  }

  #kick(): void {
    for (const listener of [...this.#listeners]) listener();
  }

  #tellWatch(session: DevtoolsSession, frame: string): void {
    session.ask('watch', [this.#watchers > 0], { frame }).catch(() => {});
  }

  async #applyPicking(): Promise<boolean> {
    const wanted = this.#picking;
    return this.cdp.ask('pick', [wanted, this.#holds > 0]).then(
      (isOn) => isOn === wanted,
      () => false,
    );
  }

  #told(payload: string, session: DevtoolsSession, world: unknown): void {
    const isHidden = payload.startsWith('{"k":"hidden",');
    if (payload.length > (isHidden ? longestHidden : longestReport)) return;
    const report = asObject(tryParseJson(payload));
    const isTop = session === this.cdp && session.isTopWorld(world);
    if (report.k === 'hidden') {
      const frame = session.worlds.frameOf(world) ?? session.mainFrame;
      const values = Array.isArray(report.values) ? report.values : [];
      this.hidden.learn(values, session.siteOf(frame), report.typing === true);
    }
    if (report.k === 'mut') {
      for (const listener of [...this.#mutationListeners]) listener();
      this.#kick();
    }
    if (report.k === 'pick' && isTop) this.#picked(report);
    if (report.k === 'in') this.#used(report, isTop);
  }

  #picked(report: JsonObject): void {
    if (report.off === 1) {
      this.#picking = false;
      this.heard.onPick(this, null);
      return;
    }
    const picked = pickedElement(report);
    if (!picked) return;
    this.personAt = Date.now();
    this.heard.onPick(this, picked);
  }

  #used(report: JsonObject, isTop: boolean): void {
    const { e, key } = report;
    const isHere = Date.now() - this.watcherAt > viewerMs;
    if (e === 'up') {
      if (isHere) this.localPress?.();
      return;
    }
    const action = e === 'click' || e === 'type' || e === 'scroll' ? e : 'move';
    if (action === 'type' && this.#agentInput.has(asText(key))) return;
    if (action === 'scroll' && this.#agentInput.has('wheel')) return;
    this.personAt = Date.now();
    if (action === 'click' || action === 'type') this.usedAt = this.personAt;
    if (action === 'type' && isHere) this.localPress?.();
    const [x, y] = isTop ? [asNumber(report.x), asNumber(report.y)] : [];
    const target = isTop ? targetOf(asObject(report.target)) : undefined;
    this.heard.onPerson(this, {
      action,
      frame: !isTop,
      ...(x !== undefined && { x }),
      ...(y !== undefined && { y }),
      ...(target && { target }),
    });
  }
}

function targetOf({ role, name, sel }: JsonObject): PersonInput['target'] {
  const [shownRole, shownName, selector] = [
    firstChars(asText(role), 40),
    firstChars(asText(name), 80),
    firstChars(asText(sel), 100),
  ];
  if (!shownRole && !shownName && !selector) return undefined;
  return {
    ...(shownRole && { role: shownRole }),
    ...(shownName && { name: shownName }),
    ...(selector && { selector }),
  };
}
