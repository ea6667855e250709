import { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import type { PageServer } from '../../../common/browser/side-answer.ts';
import type { PickedElement } from '../../../common/desktop/web-tab-record.ts';
import { asNumber, asObject, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { brief, firstChars } from '../../../common/text/cut-text.ts';
import type { WebTab } from '../../platform/web-tabs.ts';
import { ConsoleLog } from '../logs/console-log.ts';
import { NetworkLog } from '../logs/network-log.ts';
import { reportBinding, sidePageScript } from '../page/side-page-script.ts';
import { learnHidden } from '../reading/hidden-fields.ts';
import { DevtoolsSession } from './devtools-session.ts';
import { type PersonInput, readInput } from './person-input.ts';
import type { PageDialog, SideTab } from './side-tab.ts';

/** A page's word for when it happened, and ours for when it was sent, differ by so much on a busy machine. */
const slackMs = 1000;
/** A page that hangs takes it when it goes on. */
const hungMs = 60_000;
const mostKept = 20;
const furthest = 1_000_000;
const mostStyles = 14;
const mostParents = 2;
const edges = ['top', 'right', 'bottom', 'left'] as const;

export interface SideTabListeners {
  /** `isHere`: before this PC, and not from another device. */
  onPerson(tab: SideTab, input: PersonInput, isHere: boolean): void;
  /** The person pointed at an element, or left the picker. */
  onPick(tab: SideTab, picked: PickedElement | null): void;
}

const longestReport = 4000;
const longestHidden = 1_000_000;
/** A viewer's input reaches the page so soon. */
const viewerMs = 1000;
const renewMs = 30;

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
  server?: PageServer;
  navigating = false;
  domReady = false;
  dialog?: PageDialog;
  usedAt = 0;
  othersAt = 0;
  personAt = 0;
  watcherAt = 0;
  readonly #agentInput = new AgentInput();
  readonly #listeners = new Set<() => void>();
  readonly #mutationListeners = new Set<() => void>();
  readonly #renewing = new Set<string>();
  #written = { doc: 0, at: 0 };
  #watchers = 0;
  readonly #picking: ElementPicking;

  constructor(
    readonly id: string,
    tab: WebTab,
    private readonly heard: SideTabListeners,
  ) {
    this.cdp = new DevtoolsSession(tab);
    this.#picking = new ElementPicking(this.cdp);
    tab.onChange((what) => {
      if (what === 'gone' || tab.state.signIn) this.#kick();
    });
    this.console = new ConsoleLog(this.cdp);
    this.network = new NetworkLog(this.cdp);
    this.#hearPage();
    followLoading(this, () => this.#kick());
    this.cdp.onAll('Runtime.bindingCalled', ({ name, payload, executionContextId }, session) => {
      if (name === reportBinding && typeof payload === 'string') this.#told(payload, session, executionContextId);
    });
  }

  get writtenAt(): number {
    return this.#written.doc === this.doc ? this.#written.at : 0;
  }

  get isOnlyCopy(): boolean {
    return this.answersForm || this.cdp.all().some(({ isReady, worlds }) => !isReady || worlds.isEntered);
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

  setPicking(on: boolean): Promise<boolean> {
    return this.#picking.set(on);
  }

  holdPicking(hold: boolean): Promise<void> {
    return this.#picking.hold(hold);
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
    // A page that writes its document anew takes every listener from it, ours too.
    this.cdp.onAll('Page.documentOpened', ({ frame }, session) => this.#renew(session, asText(asObject(frame).id)));
    this.cdp.onAll('Runtime.executionContextCreated', ({ context }, session) => {
      const world = asObject(context).id;
      const frame = session.worlds.frameOf(world);
      if (frame && this.#watchers > 0) this.#tellWatch(session, frame);
      if (this.#picking.isOn && this.cdp.isTopWorld(world) && session === this.cdp) void this.#picking.tell();
    });
  }

  #kick(): void {
    for (const listener of [...this.#listeners]) listener();
  }

  #renew(session: DevtoolsSession, frame: string): void {
    if (this.#renewing.has(frame)) return;
    this.#renewing.add(frame);
    const renew = async () => {
      this.#renewing.delete(frame);
      await session.inWorld(`delete globalThis.__otSide; ${sidePageScript}`, { frame });
      if (this.#watchers > 0) this.#tellWatch(session, frame);
      if (this.#picking.isOn && frame === this.cdp.mainFrame) await this.#picking.tell();
    };
    // It may do so all the time.
    setTimeout(() => void renew().catch(() => {}), renewMs);
  }

  #tellWatch(session: DevtoolsSession, frame: string): void {
    session.ask('watch', [this.#watchers > 0], { frame }).catch(() => {});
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
    if (report.k === 'entered') session.worlds.entered(world);
    if (report.k === 'pick' && isTop) this.#picked(report);
    if (report.k === 'in') this.#used(report, isTop);
  }

  #picked(report: JsonObject): void {
    if (report.off === 1) {
      this.#picking.isOn = false;
      this.heard.onPick(this, null);
      return;
    }
    const picked = pickedElement(report);
    if (!picked) return;
    this.personAt = Date.now();
    this.heard.onPick(this, picked);
  }

  #used(report: JsonObject, isTop: boolean): void {
    const isHere = Date.now() - this.watcherAt > viewerMs;
    if (report.e === 'up') return;
    const input = readInput(report, isTop, (name) => this.hidden.redact(name, this.cdp.mainUrl));
    const { action } = input;
    const told = action === 'type' ? asText(report.key) : action === 'scroll' ? 'wheel' : undefined;
    if (told !== undefined && this.#agentInput.has(told, asNumber(report.ago))) return;
    this.personAt = Date.now();
    if (action === 'click' || action === 'type') this.usedAt = this.personAt;
    if (action === 'type') this.#written = { doc: this.doc, at: this.personAt };
    this.heard.onPerson(this, input, isHere);
  }
}

interface Sending {
  from: number;
  until: number;
}

/**
 * Agents' keys and wheel turns, which a page tells of as it does of the person's. When each was on its way says whose it
 * was: a page may tell late, even on purpose, but not of another time. Agents' mouse carries a mark instead.
 */
class AgentInput {
  readonly #sent = new Map<string, Sending[]>();

  /** `what`: "wheel", "char" or a key's name. Gives what to call with the page's answer, or without one. */
  begin(what: string): (answered: boolean) => void {
    const from = performance.now();
    const sending = { from, until: Number.POSITIVE_INFINITY };
    const before = this.#sent.get(what)?.slice(1 - mostKept) ?? [];
    this.#sent.set(what, [...before, sending]);
    return (answered) => {
      sending.until = performance.now() + (answered ? 0 : hungMs);
    };
  }

  /** `ago`: how many milliseconds before now it happened. */
  has(what: string, ago = 0): boolean {
    const at = performance.now() - ago;
    const isThen = ({ from, until }: Sending) => from - slackMs <= at && at <= until + slackMs;
    return this.#sent.get(what)?.some(isThen) === true;
  }
}

/** What the page says of the element that the person pointed at; nothing when it says too little. */
function pickedElement(report: JsonObject): PickedElement | undefined {
  const text = (name: string, most: number) => {
    const shown = brief(asText(report[name]), most);
    return shown ? shown : undefined;
  };
  const selector = text('sel', 200);
  const tag = asText(report.tag).toLowerCase();
  const [x, y, width, height] = ['x', 'y', 'w', 'h'].map((name) => numberIn(report.box, name));
  if (!selector || !/^[a-z][a-z\d-]{0,40}$/.test(tag)) return undefined;
  if (x === undefined || y === undefined || !(width !== undefined && width >= 0)) return undefined;
  if (!(height !== undefined && height >= 0)) return undefined;

  const role = asText(report.role);
  const [atX, atY] = [numberIn(report.at, 'x'), numberIn(report.at, 'y')];
  const edge = edges.find((one) => one === report.edge);
  const styles = Object.entries(asObject(report.st)).flatMap(([name, value]) => {
    const shown = brief(asText(value), 60);
    return /^[a-z][a-z-]{0,31}$/.test(name) && shown ? [[name, shown] as const] : [];
  });
  const parents = (Array.isArray(report.par) ? report.par : [])
    .map((parent) => brief(asText(parent), 80))
    .filter(Boolean)
    .slice(0, mostParents);
  const [name, words, source] = [text('name', 80), text('text', 120), text('src', 160)];
  return {
    selector,
    tag,
    ...(/^[a-z]{1,40}$/i.test(role) && { role }),
    ...(name && { name }),
    ...(words && { text: words }),
    box: { x, y, width, height },
    ...(atX !== undefined && atY !== undefined && { at: { x: atX, y: atY } }),
    ...(edge && { edge }),
    styles: Object.fromEntries(styles.slice(0, mostStyles)),
    ...(source && { source }),
    ...(parents.length > 0 && { parents }),
  };
}

function numberIn(holder: unknown, name: string): number | undefined {
  const value = asNumber(asObject(holder)[name]);
  return value !== undefined && Math.abs(value) <= furthest ? Math.round(value * 10) / 10 : undefined;
}

/** The person's element picker in a tab. It rests while agents or viewers act there. */
class ElementPicking {
  isOn = false;
  #changes = 0;
  #holds = 0;
  #held: Promise<unknown> = Promise.resolve();

  constructor(private readonly cdp: DevtoolsSession) {}

  /** Gives whether the page took it. */
  async set(on: boolean): Promise<boolean> {
    const change = ++this.#changes;
    this.isOn = on;
    const isTaken = await this.tell();
    if (on && !isTaken && change === this.#changes) this.isOn = false;
    return isTaken;
  }

  async hold(hold: boolean): Promise<void> {
    const before = this.#holds;
    this.#holds = Math.max(0, before + (hold ? 1 : -1));
    if (this.isOn && before > 0 !== this.#holds > 0) this.#held = this.tell();
    if (hold) await this.#held;
  }

  /** Each document has to hear of it. */
  async tell(): Promise<boolean> {
    const wanted = this.isOn;
    return this.cdp.ask('pick', [wanted, this.#holds > 0]).then(
      (isOn) => isOn === wanted,
      () => false,
    );
  }
}

type Loading = Pick<SideTab, 'cdp' | 'refs' | 'dialog' | 'domReady'> & {
  -readonly [Fact in 'doc' | 'navigating' | 'answersForm']: SideTab[Fact];
} & { server?: PageServer };

/** Keeps what a tab knows of its document. `changed` hears of each step, and of requests. */
function followLoading(tab: Loading, changed: () => void): void {
  const { cdp } = tab;
  /** How the last document of the top frame was asked for. */
  let asked = { loader: '', method: 'GET' };
  let answered: { loader: string; server?: PageServer } = { loader: '' };
  const set = (navigating: boolean) => () => {
    tab.navigating = navigating;
    tab.domReady = !navigating;
    changed();
  };
  const ofPage = (act: () => void) => (params: JsonObject) => {
    if (params.frameId === cdp.mainFrame) act();
  };
  cdp.on('Page.frameStartedLoading', ofPage(set(true)));
  cdp.on('Page.frameStoppedLoading', ofPage(set(false)));
  cdp.on('Page.domContentEventFired', set(false));
  cdp.on('Page.loadEventFired', set(false));
  cdp.on('Page.navigatedWithinDocument', ofPage(changed));
  cdp.on('Page.frameNavigated', ({ frame }) => {
    const { parentId, loaderId } = asObject(frame);
    if (parentId) return;
    tab.doc++;
    tab.domReady = false;
    tab.refs.clear();
    tab.dialog = undefined;
    tab.answersForm = asked.loader === loaderId && asked.method !== 'GET';
    tab.server = answered.loader === loaderId ? answered.server : undefined;
    changed();
  });
  cdp.onAll('Network.requestWillBeSent', ({ type, frameId, loaderId, request }) => {
    if (type === 'Document' && frameId === cdp.mainFrame) {
      asked = { loader: asText(loaderId), method: asText(asObject(request).method) };
    }
    changed();
  });
  cdp.on('Network.responseReceived', ({ type, frameId, loaderId, response }) => {
    if (type !== 'Document' || frameId !== cdp.mainFrame) return;
    const { remoteIPAddress, remotePort } = asObject(response);
    const address = asText(remoteIPAddress);
    answered = {
      loader: asText(loaderId),
      ...(address && { server: { address, port: asNumber(remotePort) ?? 0 } }),
    };
  });
  for (const ended of ['Network.loadingFinished', 'Network.loadingFailed']) cdp.onAll(ended, changed);
}
