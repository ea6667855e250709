import { randomBytes } from 'node:crypto';
import type { Port } from '../../../common/desktop/port.ts';
import { asObject, isPlainObject, type JsonObject, tryParseJson } from '../../../common/json.ts';
import type { ShellPage } from '../shell.ts';
import type { ToPage } from './page/relay.ts';
import type { ButtonsLook, WindowButton } from './page/window-header.ts';
import { Tab } from './tab.ts';

const world = 'tamsel-relay';
const binding = 'tamselTell';
let pages = 0;

export interface PageScripts {
  relay: string;
  pageShell: string;
  frameKeys: string;
}

interface AppPageOptions {
  /** Defines `desktopApi.install(shell)`. */
  desktopApi: string;
  scripts: PageScripts;
  /** The origin of the app's own page, the only one that gets the desktop API. */
  origin: string;
}

type Heard = (channel: string, args: unknown[]) => void;

/** The app's page and the way to its desktop API. */
export class AppPage implements ShellPage {
  readonly id = ++pages;
  readonly #origin: string;
  readonly #heard = new Set<Heard>();
  readonly #loads = new Set<(what: 'begun' | 'done') => void>();
  readonly #gone = new Set<(reason: string) => void>();
  readonly #ports = new Map<number, Port>();
  readonly #pressed = new Set<(button: WindowButton) => void>();
  readonly #handles = new Set<(isOnHandle: boolean) => void>();
  #buttons?: ButtonsLook;
  #lastPort = 0;
  #hasCrashed = false;
  /** Of the relay, while the page has one. */
  #context?: unknown;
  #waiting: ToPage[] = [];

  static async prepare(tab: Tab, options: AppPageOptions): Promise<AppPage> {
    const page = new AppPage(tab, options.origin);
    await page.#install(options);
    return page;
  }

  private constructor(
    readonly tab: Tab,
    origin: string,
  ) {
    this.#origin = origin;
    tab.on('Runtime.executionContextCreated', ({ context }) => this.#contextCreated(context));
    tab.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === binding && executionContextId === this.#context) this.#receive(tryParseJson(String(payload)));
    });
    // A page that was refused has begun to load as well, but leaves the one that is there.
    tab.on('Runtime.executionContextsCleared', () => this.#begin());
    tab.on('Page.loadEventFired', () => {
      // After a crash the browser would wait for a click before it passes keys on.
      if (this.#hasCrashed) void tab.call('Page.bringToFront').catch(() => {});
      this.#hasCrashed = false;
      this.#tellLoad('done');
    });
    tab.on('Inspector.targetCrashed', () => {
      this.#begin();
      this.#hasCrashed = true;
      for (const listener of [...this.#gone]) listener('crashed');
    });
  }

  async load(address: string): Promise<void> {
    const { errorText } = await this.tab.call('Page.navigate', { url: address });
    if (errorText) throw new Error(String(errorText));
  }

  send(channel: string, args: unknown[], port?: Port): void {
    if (!port) {
      this.#post({ channel, args });
      return;
    }
    const number = ++this.#lastPort;
    this.#ports.set(number, port);
    this.#post({ channel, args, port: number });
    port.onMessage((message) => this.#post({ port: number, message }));
    port.onClose(() => {
      if (this.#ports.delete(number)) this.#post({ ended: number });
    });
  }

  onMessage(listener: Heard): () => void {
    return added(this.#heard, listener);
  }

  onLoad(listener: (what: 'begun' | 'done') => void): () => void {
    return added(this.#loads, listener);
  }

  onGone(listener: (reason: string) => void): () => void {
    return added(this.#gone, listener);
  }

  /** The window's own buttons, which stand in the page. */
  drawButtons(look: ButtonsLook): void {
    this.#buttons = look;
    this.#post({ buttons: look });
  }

  onButton(listener: (button: WindowButton) => void): () => void {
    return added(this.#pressed, listener);
  }

  /** Whether a press where the pointer is would move the window. */
  onHandle(listener: (isOnHandle: boolean) => void): () => void {
    return added(this.#handles, listener);
  }

  async capture(): Promise<Uint8Array> {
    const { data } = await this.tab.call('Page.captureScreenshot', { format: 'png' });
    return Buffer.from(String(data), 'base64');
  }

  async allowCapture(kinds: readonly ('audio' | 'video')[]): Promise<void> {
    const devices = { audio: 'microphone', video: 'camera' } as const;
    for (const kind of ['audio', 'video'] as const) {
      const setting = kinds.includes(kind) ? 'granted' : 'denied';
      const permission = { name: devices[kind] };
      await this.tab.browser.call('Browser.setPermission', { permission, setting, origin: this.#origin });
    }
    this.#post({ screen: kinds.includes('video') });
  }

  toggleDeveloperTools(): void {
    void this.tab.browser.call('Target.openDevTools', { targetId: this.tab.targetId }).catch(() => {});
  }

  async #install({ desktopApi, scripts, origin }: AppPageOptions): Promise<void> {
    const tag = JSON.stringify(randomBytes(16).toString('hex'));
    const onlyHere = (source: string) =>
      `if (window === top && location.origin === ${JSON.stringify(origin)}) (() => { ${source} })();`;
    const relay = `const tag = ${tag}, tell = globalThis.${binding}; ${scripts.relay}`;
    const shell = `${scripts.pageShell}\n${desktopApi}\ndesktopApi.install(pageShell.connect(${tag}));`;
    const call = (method: string, params?: JsonObject) => this.tab.call(method, params);
    await Promise.all([
      call('Runtime.addBinding', { name: binding, executionContextName: world }),
      call('Page.addScriptToEvaluateOnNewDocument', { source: onlyHere(shell) }),
      call('Page.addScriptToEvaluateOnNewDocument', { source: onlyHere(relay), worldName: world }),
      watchFrames(this.tab, scripts.frameKeys),
      // Until it is told, the browser would ask the person by itself.
      this.allowCapture([]),
      call('Runtime.enable'),
    ]);
  }

  #contextCreated(context: unknown): void {
    const { id, name, origin, auxData } = isPlainObject(context) ? context : {};
    if (name !== world || origin !== this.#origin) return;
    if (!isPlainObject(auxData) || auxData.frameId !== this.tab.targetId) return;
    this.#context = id;
    if (this.#buttons) this.#post({ buttons: this.#buttons });
    this.#flush();
  }

  /** The page that was there is gone, and with it the ports that it held. */
  #begin(): void {
    this.#context = undefined;
    this.#waiting = [];
    this.#tellHandle(false);
    const ports = [...this.#ports.values()];
    this.#ports.clear();
    for (const port of ports) port.close();
    this.#tellLoad('begun');
  }

  #tellLoad(what: 'begun' | 'done'): void {
    for (const listener of [...this.#loads]) listener(what);
  }

  #tellHandle(isOnHandle: boolean): void {
    for (const listener of [...this.#handles]) listener(isOnHandle);
  }

  #post(message: ToPage): void {
    this.#waiting.push(message);
    if (this.#waiting.length === 1) queueMicrotask(() => this.#flush());
  }

  #flush(): void {
    if (this.#context === undefined || this.#waiting.length === 0) return;
    const expression = `hear(${JSON.stringify(this.#waiting)})`;
    this.#waiting = [];
    void this.tab.call('Runtime.evaluate', { expression, contextId: this.#context }).catch(() => {});
  }

  #receive(message: unknown): void {
    if (!isPlainObject(message)) return;
    const { channel, args, port, handle, button } = message;
    if (typeof channel === 'string' && Array.isArray(args))
      for (const listener of [...this.#heard]) listener(channel, args);
    else if (typeof handle === 'boolean') this.#tellHandle(handle);
    else if (button) for (const listener of [...this.#pressed]) listener(button as WindowButton);
    else if (typeof port === 'number') this.#ports.get(port)?.post(message.message);
  }
}

function added<Listener>(listeners: Set<Listener>, listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Runs a script in each frame of a page, before the frame's own and out of its reach. */
async function watchFrames(tab: Tab, source: string): Promise<void> {
  // The browser shows a frame of another site as a page of its own, which waits here until it is resumed.
  tab.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const { targetId, type } = asObject(targetInfo);
    const part = Tab.attached(tab.browser, String(targetId), String(sessionId));
    if (type === 'iframe') void watchFrames(part, source).catch(() => {});
    void part.call('Runtime.runIfWaitingForDebugger').catch(() => {});
  });
  // Workers and worklets wait as well, even those that a filter leaves out: nobody would ever resume them.
  const notPages = [{ type: 'page', exclude: true }, { type: 'tab', exclude: true }, {}];
  const early = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: notPages };
  await Promise.all([
    tab.call('Page.enable'),
    tab.call('Page.addScriptToEvaluateOnNewDocument', { source, worldName: 'tamsel-keys' }),
    tab.call('Target.setAutoAttach', early),
  ]);
}
