import { asObject, asText, type JsonObject } from '../../../common/json.ts';
import { type Timers, unrefTimers } from '../../../common/time/timers.ts';
import type { WebTab } from '../../platform/web-tabs.ts';
import { SideError } from './side-error.ts';

/** Pages see neither this world nor what calls out of it. */
export const worldName = 'ostrel-side';
export const reportBinding = '__otSideReport';

const limitMs = 10_000;
const networkBuffer = { maxTotalBufferSize: 4_194_304, maxResourceBufferSize: 524_288 };
/** As many unanswered commands in a row, and the page hangs. */
const hungAfter = 3;

const trackedEvents = [
  'Runtime.executionContextCreated',
  'Runtime.executionContextDestroyed',
  'Runtime.executionContextsCleared',
  'Page.frameNavigated',
  'Page.navigatedWithinDocument',
];

const closed = 'This tab was closed.';
const held = 'The DevTools of this tab hold the page right now – close them (F12) and try again.';
const paused = 'The page did not answer in time – it may be paused in its DevTools.';
const hung = 'The page hangs and answers nothing – reload it, or open it anew.';
const busy = 'The page did not answer in time – it may be busy; try again.';

type Listener = (params: JsonObject) => void;

/** How agents and other devices speak with one of the person's tabs: never by the person's mouse or keyboard. */
export class DevtoolsSession {
  /** Of the top frame; empty until they are known. */
  mainFrame = '';
  mainUrl = '';
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #stops = new Map<string, () => void>();
  /** The frame of each of our worlds. */
  readonly #worlds = new Map<number, string>();
  #readying?: Promise<void>;
  #unanswered = 0;
  #closed = false;

  constructor(
    readonly tab: WebTab,
    /** Runs in every document, in our world. */
    private readonly pageScript: string,
    private readonly timers: Timers = unrefTimers,
  ) {
    for (const event of trackedEvents) this.#listen(event);
  }

  ready(): Promise<void> {
    if (this.#closed || this.tab.state.gone === 'closed') return Promise.reject(new SideError(closed));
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
  raw(method: string, params?: JsonObject, timeoutMs = limitMs): Promise<JsonObject> {
    if (this.tab.state.gone === 'closed') return Promise.reject(new SideError(closed));
    return new Promise((resolve, reject) => {
      const timer = this.timers.set(() => reject(new SideError(this.#whyLate())), timeoutMs);
      const settle = <Value>(done: (value: Value) => void) => {
        return (value: Value) => {
          this.timers.clear(timer);
          this.#unanswered = 0;
          done(value);
        };
      };
      this.tab.devtools.call(method, params).then(settle(resolve), settle(reject));
    });
  }

  on(event: string, listener: Listener): () => void {
    this.#listen(event);
    const all = this.#listeners.get(event);
    all?.add(listener);
    return () => void all?.delete(listener);
  }

  /** A world of ours, in the document that the tab shows. */
  isTopWorld(context: unknown): boolean {
    return typeof context === 'number' && this.mainFrame !== '' && this.#worlds.get(context) === this.mainFrame;
  }

  async world(): Promise<number> {
    await this.ready();
    const known = [...this.#worlds].findLast(([, frame]) => frame === this.mainFrame);
    if (known) return known[0];
    const { executionContextId } = await this.raw('Page.createIsolatedWorld', { frameId: this.mainFrame, worldName });
    const contextId = Number(executionContextId);
    this.#worlds.set(contextId, this.mainFrame);
    await this.raw('Runtime.evaluate', { expression: this.pageScript, contextId });
    return contextId;
  }

  async inWorld(expression: string, timeoutMs = limitMs): Promise<unknown> {
    const contextId = await this.world();
    const options = { contextId, returnByValue: true, awaitPromise: true };
    return valueGiven(await this.send('Runtime.evaluate', { expression, ...options }, timeoutMs));
  }

  async callOn(objectId: string, functionDeclaration: string, args: unknown[] = []): Promise<unknown> {
    const options = { arguments: args.map((value) => ({ value })), returnByValue: true, awaitPromise: true };
    return valueGiven(await this.send('Runtime.callFunctionOn', { objectId, functionDeclaration, ...options }));
  }

  dispose(): void {
    this.#closed = true;
    for (const stop of this.#stops.values()) stop();
    this.#listeners.clear();
  }

  async #setUp(): Promise<void> {
    const enabled = [
      this.raw('Page.enable'),
      this.raw('Runtime.enable'),
      this.raw('Log.enable'),
      this.raw('Network.enable', networkBuffer),
    ];
    await Promise.all(enabled).catch((error: unknown) => {
      throw this.tab.state.developerTools ? new SideError(held) : error;
    });
    const { frameTree } = await this.raw('Page.getFrameTree');
    const frame = asObject(asObject(frameTree).frame);
    this.mainFrame = asText(frame.id);
    this.mainUrl = asText(frame.url);
    await this.raw('Runtime.addBinding', { name: reportBinding, executionContextName: worldName });
    await this.raw('Page.addScriptToEvaluateOnNewDocument', {
      source: this.pageScript,
      worldName,
      runImmediately: true,
    });
  }

  #whyLate(): string {
    this.#unanswered++;
    if (this.tab.state.developerTools) return paused;
    return this.#unanswered >= hungAfter ? hung : busy;
  }

  #listen(event: string): void {
    if (this.#closed || this.#listeners.has(event)) return;
    this.#listeners.set(event, new Set());
    const stop = this.tab.devtools.on(event, (params) => {
      // First, so that a listener may ask about a world that was just made.
      this.#track(event, params);
      for (const listener of [...(this.#listeners.get(event) ?? [])]) {
        try {
          listener(params);
        } catch {
          // The others hear of it all the same.
        }
      }
    });
    this.#stops.set(event, stop);
  }

  #track(event: string, params: JsonObject): void {
    if (event === 'Runtime.executionContextCreated') {
      const { id, name, auxData } = asObject(params.context);
      if (name === worldName && typeof id === 'number') this.#worlds.set(id, asText(asObject(auxData).frameId));
    }
    if (event === 'Runtime.executionContextDestroyed') this.#worlds.delete(Number(params.executionContextId));
    if (event === 'Runtime.executionContextsCleared') this.#worlds.clear();
    if (event === 'Page.frameNavigated') {
      const { parentId, id, url } = asObject(params.frame);
      if (parentId) return;
      this.mainFrame = asText(id) || this.mainFrame;
      this.mainUrl = asText(url);
    }
    if (event === 'Page.navigatedWithinDocument' && params.frameId === this.mainFrame) {
      this.mainUrl = asText(params.url) || this.mainUrl;
    }
  }
}

function valueGiven({ result, exceptionDetails }: JsonObject): unknown {
  if (exceptionDetails === undefined) return asObject(result).value;
  const { exception, text } = asObject(exceptionDetails);
  throw new Error(asText(asObject(exception).description) || asText(text) || 'The page script failed.');
}
