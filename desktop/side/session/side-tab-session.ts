import { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import type { PageServer } from '../../../common/browser/side-answer.ts';
import type { PickedElement } from '../../../common/desktop/web-tab-record.ts';
import { asNumber, asObject, asText, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { WebTab } from '../../platform/web-tabs.ts';
import { ConsoleLog } from '../logs/console-log.ts';
import { NetworkLog } from '../logs/network-log.ts';
import { reportBinding, sidePageScript } from '../page/side-page-script.ts';
import { learnHidden } from '../reading/hidden-fields.ts';
import { AgentInput } from './agent-input.ts';
import { DevtoolsSession } from './devtools-session.ts';
import { ElementPicking } from './element-picking.ts';
import { followLoading } from './follow-loading.ts';
import { type PersonInput, readInput } from './person-input.ts';
import { pickedElement } from './picked-element.ts';
import type { PageDialog, SideTab } from './side-tab.ts';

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
