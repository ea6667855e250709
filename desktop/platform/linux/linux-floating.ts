import { readShellAddress } from '../../../common/desktop/shell-addresses.ts';
import { asNumber, asObject, asText } from '../../../common/json.ts';
import { answerRequest } from '../chromium/answer-requests.ts';
import { menuScript } from '../chromium/page/menu-script.ts';
import { Tab } from '../chromium/tab.ts';
import type { MenuEntry } from '../services.ts';
import type { FloatingOptions, FloatingWindow, Rectangle } from '../shell.ts';
import { FloatingFrame } from '../x11/floating-frame.ts';
import type { WindowBrowser } from './window-browser.ts';

/** A small window with a browser of its own, which outlives the app's main window. */
export class LinuxFloating implements FloatingWindow {
  readonly #gone = new Set<() => void>();
  #isGone = false;

  static async open(browser: WindowBrowser, options: FloatingOptions): Promise<LinuxFloating> {
    const { pipe, desk, windows } = browser;
    const { targetInfos } = await pipe.call('Target.getTargets');
    const first = (targetInfos as { type: string; targetId: string }[]).find(({ type }) => type === 'page');
    const page = await Tab.attach(pipe, first?.targetId ?? '');
    pipe.on('Fetch.requestPaused', (paused, session) => {
      if (session) return;
      const isOurs = readShellAddress(asText(asObject(paused.request).url)) !== undefined;
      if (isOurs) void answerRequest(pipe, paused, options.serve);
      else pipe.call('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Aborted' }).catch(() => {});
    });
    const { origin } = new URL(options.address);
    const microphone = { permission: { name: 'microphone' }, setting: options.records ? 'granted' : 'denied', origin };
    await Promise.all([
      pipe.call('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      pipe.call('Browser.setPermission', microphone),
      page.call('Page.enable'),
      page.call('Inspector.enable'),
    ]);
    const frame = await FloatingFrame.open(desk, await windows.first, options.title);
    const floating = new LinuxFloating(browser, page, frame);
    // Until then it would not feel a press.
    const loaded = new Promise<void>((resolve, reject) => {
      page.on('Page.loadEventFired', () => resolve());
      void pipe.ended.then(() => reject(new Error('The browser has ended.')));
    });
    await Promise.all([loaded, page.call('Page.navigate', { url: options.address })]);
    return floating;
  }

  private constructor(
    private readonly browser: WindowBrowser,
    private readonly page: Tab,
    private readonly frame: FloatingFrame,
  ) {
    page.on('Inspector.targetCrashed', () => this.#end());
    void browser.pipe.ended.then(() => this.#end());
  }

  get bounds(): Rectangle {
    return this.frame.place;
  }

  place(at: Rectangle, radius: number): void {
    void this.frame.move(at, radius).catch(() => {});
  }

  show(focus: boolean): void {
    void this.frame.show(focus).catch(() => {});
  }

  hide(): void {
    void this.frame.hide().catch(() => {});
  }

  setClear(isClear: boolean): void {
    this.frame.setClear(isClear);
  }

  async run(expression: string): Promise<unknown> {
    const options = { awaitPromise: true, returnByValue: true, userGesture: true };
    const { result, exceptionDetails } = await this.page.call('Runtime.evaluate', { expression, ...options });
    if (exceptionDetails) throw new Error(asText(asObject(asObject(exceptionDetails).exception).description));
    return asObject(result).value;
  }

  async cursor(): Promise<{ x: number; y: number }> {
    const { desk } = this.browser;
    const { rootX, rootY } = await desk.ask<{ rootX: number; rootY: number }>('QueryPointer', desk.root);
    return { x: rootX, y: rootY };
  }

  menu(entries: MenuEntry[]): void {
    const shown = entries.map((entry) => (entry === 'line' ? '' : entry.label));
    this.frame.setBelow(true);
    const choosing = this.run(menuScript(shown)).finally(() => this.frame.setBelow(false));
    void choosing.then(
      (chosen) => {
        const entry = entries[asNumber(chosen) ?? -1];
        if (entry !== undefined && entry !== 'line') entry.run?.();
      },
      () => {},
    );
  }

  onGone(listener: () => void): () => void {
    this.#gone.add(listener);
    return () => void this.#gone.delete(listener);
  }

  destroy(): void {
    this.#gone.clear();
    this.#end();
  }

  #end(): void {
    if (this.#isGone) return;
    this.#isGone = true;
    this.frame.destroy();
    void this.browser.close();
    for (const listener of [...this.#gone]) listener();
  }
}
