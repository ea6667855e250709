import { hostOfPage, type PagePath } from '../../../common/browser/agent-view.ts';
import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import type { WebTab } from '../../platform/web-tabs.ts';
import { reportBinding, sidePageScript } from '../page/side-page-script.ts';
import { closedText, DevtoolsLine } from './devtools-line.ts';
import { PageWorlds, worldName } from './page-worlds.ts';
import { ScriptRunner } from './script-runner.ts';
import { SideError } from './side-error.ts';

const limitMs = 10_000;
const networkBuffer = { maxTotalBufferSize: 4_194_304, maxResourceBufferSize: 524_288 };
const frameTargets = { autoAttach: true, flatten: true, waitForDebuggerOnStart: false, filter: [{ type: 'iframe' }] };
const trackedEvents = [
  'Runtime.executionContextCreated',
  'Runtime.executionContextDestroyed',
  'Runtime.executionContextsCleared',
  'Page.frameNavigated',
  'Page.frameAttached',
  'Page.frameDetached',
  'Page.navigatedWithinDocument',
  'Target.attachedToTarget',
  'Target.detachedFromTarget',
  'Network.requestWillBeSent',
];
const mostAsked = 500;
/** A page that hangs has to be freed before them. */
const leaving = ['Page.navigate', 'Page.reload', 'Page.navigateToHistoryEntry'];
const held = 'The DevTools of this tab hold the page right now – close them (F12) and try again.';

type Listener = (params: JsonObject, session: DevtoolsSession) => void;

/** What the sessions of one tab share. */
interface Family {
  /** Listeners for all frames, those to come among them. */
  everywhere: Set<{ event: string; listener: Listener }>;
  /** Documents of other sites so far. */
  named: number;
  /** The address that each frame last asked for: a frame may speak before it is known what stands there. */
  asked: Map<string, string>;
}

/**
 * How agents and other devices speak with one of the person's tabs: never by the person's mouse or keyboard. Each frame
 * that another process draws, as those of other sites are, has a session of its own.
 */
export class DevtoolsSession extends ScriptRunner {
  readonly worlds = new PageWorlds();
  /** Begins the refs of its elements: "f2" in "f2s12". The tab's own session has none. */
  name = '';
  readonly #line: DevtoolsLine;
  readonly #family: Family;
  /** Whoever speaks with the frame around this one. */
  readonly #outer?: DevtoolsSession;
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #stops = new Map<string, () => void>();
  readonly #inner = new Map<string, DevtoolsSession>();
  #readying?: Promise<void>;
  #closed = false;
  /** Our script hears what is done in each of its documents. */
  isReady = false;

  constructor(tab: WebTab, timers: Timers = unrefTimers, inner?: { line: DevtoolsLine; outer: DevtoolsSession }) {
    super();
    this.#outer = inner?.outer;
    this.#line = inner?.line ?? new DevtoolsLine(tab, timers);
    this.#family = inner ? inner.outer.#family : { everywhere: new Set(), named: 0, asked: new Map() };
    for (const event of trackedEvents) this.#listen(event);
    for (const { event } of this.#family.everywhere) this.#listen(event);
  }

  get tab(): WebTab {
    return this.#line.tab;
  }

  /** Empty until it is known, as its address is. */
  get mainFrame(): string {
    return this.worlds.main;
  }

  get mainUrl(): string {
    return this.worlds.urlOf(this.mainFrame);
  }

  /** This one, and those of the frames within. */
  all(): DevtoolsSession[] {
    return [this, ...[...this.#inner.values()].flatMap((inner) => inner.all())];
  }

  /** Whoever speaks with a frame. */
  sessionOf(frame: string): DevtoolsSession | undefined {
    return this.all().find(({ worlds }) => worlds.has(frame));
  }

  /** The address whose page answers for a frame: one without a site of its own is its parent's. */
  siteOf(frame: string): string {
    const url = this.worlds.urlOf(frame);
    const parent = this.worlds.parentOf(frame);
    if (urlHost(url) || !parent) return url;
    return this.worlds.has(parent) ? this.siteOf(parent) : (this.#outer?.siteOf(parent) ?? url);
  }

  /** The page in a frame: its address, who wrote it, and the same of the pages around it. */
  pathOf(frame: string): PagePath {
    if (!this.worlds.has(frame)) {
      const asked = this.#family.asked.get(frame) ?? 'https://unknown.invalid';
      return [this.#outer ? asked : this.tab.state.url, ...this.#around(frame)];
    }
    return [this.siteOf(frame), this.worlds.writerOf(frame), ...this.#around(frame)];
  }

  /** The page of a script, which may be gone by the time that it is heard. */
  pathOfScript(context: unknown): PagePath {
    const { frame = this.mainFrame, origin = '' } = this.worlds.scriptIn(context) ?? {};
    return hostOfPage(origin) ? [origin, ...this.pathOf(frame)] : this.pathOf(frame);
  }

  /** The page that a document is asked for, or that asks for anything else. */
  pathOfRequest({ frameId, type, request }: JsonObject): PagePath {
    const frame = asText(frameId) || this.mainFrame;
    return type === 'Document' ? [asText(asObject(request).url), ...this.#around(frame)] : this.pathOf(frame);
  }

  ready(): Promise<void> {
    if (this.#closed || this.tab.state.gone === 'closed') return Promise.reject(new SideError(closedText));
    this.#readying ??= this.#setUp().catch((error: unknown) => {
      this.#readying = undefined;
      throw error;
    });
    return this.#readying;
  }

  async send(method: string, params?: JsonObject, timeoutMs = limitMs): Promise<JsonObject> {
    await this.ready();
    return this.raw(method, params, timeoutMs);
  }

  /** Does not wait until the page is prepared. */
  async raw(method: string, params?: JsonObject, timeoutMs = limitMs): Promise<JsonObject> {
    if (leaving.includes(method)) await this.tab.free();
    return this.#line.call(method, params, timeoutMs);
  }

  on(event: string, listener: Listener): () => void {
    this.#listen(event);
    const all = this.#listeners.get(event);
    all?.add(listener);
    return () => void all?.delete(listener);
  }

  /** Of the frames within too. */
  onAll(event: string, listener: Listener): () => void {
    const one = { event, listener };
    this.#family.everywhere.add(one);
    for (const session of this.all()) session.#listen(event);
    return () => void this.#family.everywhere.delete(one);
  }

  /** A world of ours, in the document that the tab shows. */
  isTopWorld(context: unknown): boolean {
    return !this.#outer && this.mainFrame !== '' && this.worlds.frameOf(context) === this.mainFrame;
  }

  async world(frame?: string): Promise<number> {
    await this.ready();
    const frameId = frame ?? this.mainFrame;
    const known = this.worlds.worldIn(frameId);
    if (known !== undefined) return known;
    const { executionContextId } = await this.raw('Page.createIsolatedWorld', { frameId, worldName });
    const contextId = Number(executionContextId);
    this.worlds.add(contextId, frameId);
    await this.raw('Runtime.evaluate', { expression: sidePageScript, contextId });
    return contextId;
  }

  dispose(): void {
    this.#closed = true;
    for (const inner of this.#inner.values()) inner.dispose();
    for (const stop of this.#stops.values()) stop();
    this.#listeners.clear();
  }

  #around(frame: string): PagePath {
    const outer = this.#outer;
    const parent = this.worlds.parentOf(frame);
    if (!parent) return outer ? outer.pathOf(outer.mainFrame) : [];
    return (this.worlds.has(parent) ? this : outer)?.pathOf(parent) ?? [];
  }

  async #setUp(): Promise<void> {
    // How long a page may take to answer counts from then on.
    await this.tab.opened();
    const enabled = [
      this.raw('Page.enable'),
      this.raw('Runtime.enable'),
      this.raw('Log.enable'),
      this.raw('Network.enable', networkBuffer),
    ];
    await Promise.all(enabled).catch((error: unknown) => {
      throw this.tab.state.developerTools ? new SideError(held) : error;
    });
    this.worlds.readTree((await this.raw('Page.getFrameTree')).frameTree);
    await this.raw('Runtime.addBinding', { name: reportBinding, executionContextName: worldName });
    const source = { source: sidePageScript, worldName, runImmediately: true };
    await this.raw('Page.addScriptToEvaluateOnNewDocument', source);
    await this.raw('Target.setAutoAttach', frameTargets);
    this.isReady = true;
  }

  #listen(event: string): void {
    if (this.#closed || this.#stops.has(event)) return;
    this.#listeners.set(event, new Set());
    const stop = this.#line.devtools.on(event, (params) => {
      // First, so that a listener may ask about a world that was just made.
      this.#track(event, params);
      const everywhere = [...this.#family.everywhere].filter((one) => one.event === event);
      const all = [...(this.#listeners.get(event) ?? []), ...everywhere.map(({ listener }) => listener)];
      for (const listener of all) {
        try {
          listener(params, this);
        } catch {
          // The others hear of it all the same.
        }
      }
    });
    this.#stops.set(event, stop);
  }

  #track(event: string, params: JsonObject): void {
    const sessionId = asText(params.sessionId);
    const main = this.mainFrame;
    this.worlds.track(event, params);
    if (event === 'Network.requestWillBeSent' && params.type === 'Document') {
      const { asked } = this.#family;
      asked.set(asText(params.frameId), asText(asObject(params.request).url));
      keepNewest(asked, mostAsked);
    }
    // Another document may have other elements under the same numbers.
    if (this.#outer && event === 'Page.frameNavigated' && asObject(params.frame).id === main) this.#nameAnew();
    if (event === 'Target.attachedToTarget' && !this.#inner.has(sessionId)) {
      const line = this.#line.child(sessionId);
      const inner = new DevtoolsSession(this.tab, unrefTimers, { line, outer: this });
      inner.#nameAnew();
      this.#inner.set(sessionId, inner);
      void inner.ready().catch(() => {});
    }
    if (event === 'Target.detachedFromTarget') {
      this.#inner.get(sessionId)?.dispose();
      this.#inner.delete(sessionId);
    }
  }

  #nameAnew(): void {
    this.name = `f${++this.#family.named}`;
  }
}
