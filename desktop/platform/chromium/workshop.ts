import { readShellAddress } from '../../../common/desktop/shell-addresses.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Workshop, WorkshopOptions } from '../shell.ts';
import { answerRequest } from './answer-requests.ts';
import type { BrowserPipe } from './browser-pipe.ts';
import { Tab } from './tab.ts';

const answersAtOnce = 8;

/** In inches, for a document that names none. */
const a4 = { paperWidth: 8.27, paperHeight: 11.69 };

/** Hears when the page is closed, which the browser may still be at. */
type Closed = (closing: Promise<unknown>) => void;

/** A page in a browser context of its own, which goes with it. */
export class ChromiumWorkshop implements Workshop {
  readonly #gone = new Set<() => void>();
  readonly #stops: (() => void)[] = [];
  #isGone = false;
  /** So many answers at once. A page that asks without end would fill this process's memory. */
  readonly #lanes = Array.from({ length: answersAtOnce }, () => new SerialQueue());
  #asked = 0;
  /** The one document that may load. */
  #awaited?: string;

  static async open(browser: BrowserPipe, wanted: WorkshopOptions, closed: Closed): Promise<ChromiumWorkshop> {
    const { browserContextId } = await browser.call('Target.createBrowserContext', { disposeOnDetach: true });
    const size = { width: 160, height: 90 };
    const target = { url: 'about:blank', browserContextId, newWindow: true, ...size };
    const { targetId } = await browser.call('Target.createTarget', target);
    const tab = await Tab.attach(browser, String(targetId));
    const workshop = new ChromiumWorkshop(tab, browserContextId, closed);
    await workshop.#prepare(wanted);
    return workshop;
  }

  private constructor(
    private readonly tab: Tab,
    private readonly context: unknown,
    private readonly closed: Closed,
  ) {
    this.#stops.push(
      tab.on('Inspector.targetCrashed', () => this.#end()),
      tab.browser.on('Target.detachedFromTarget', ({ targetId }) => {
        if (targetId === tab.targetId) this.#end();
      }),
    );
    void tab.browser.ended.then(() => this.#end());
  }

  async load(address: string): Promise<void> {
    this.#awaited = address;
    const loaded = new Promise<void>((resolve) => {
      const stop = this.tab.on('Page.loadEventFired', () => {
        stop();
        resolve();
      });
    });
    const { errorText } = await this.tab.call('Page.navigate', { url: address });
    if (errorText) throw new Error(String(errorText));
    await loaded;
  }

  async pdf(): Promise<Uint8Array> {
    const wanted = { printBackground: true, preferCSSPageSize: true, transferMode: 'ReturnAsStream', ...a4 };
    const { stream } = await this.tab.call('Page.printToPDF', wanted);
    const parts: Buffer[] = [];
    for (let ended = false; !ended; ) {
      const { data, base64Encoded, eof } = await this.tab.call('IO.read', { handle: stream, size: mebibyte });
      parts.push(Buffer.from(String(data), base64Encoded ? 'base64' : 'utf8'));
      ended = eof === true;
    }
    return Buffer.concat(parts);
  }

  onGone(listener: () => void): () => void {
    this.#gone.add(listener);
    return () => void this.#gone.delete(listener);
  }

  destroy(): void {
    this.#gone.clear();
    this.#end();
  }

  async #prepare({ serve, scripts }: WorkshopOptions): Promise<void> {
    const { browser } = this.tab;
    const stop = this.tab.on('Fetch.requestPaused', (paused) => {
      if (this.#mayAsk(paused)) this.#inTurn(() => answerRequest(this.tab, paused, serve));
      else this.tab.call('Fetch.failRequest', { requestId: paused.requestId, errorReason: 'Aborted' }).catch(() => {});
    });
    this.#stops.push(stop);
    await Promise.all([
      this.tab.call('Fetch.enable', { patterns: [{ urlPattern: '*' }] }),
      this.tab.call('Page.enable'),
      this.tab.call('Inspector.enable'),
      this.tab.call('Emulation.setScriptExecutionDisabled', { value: !scripts }),
      browser.call('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId: this.context }),
    ]);
  }

  #inTurn(answer: () => Promise<void>): void {
    void this.#lanes[this.#asked++ % this.#lanes.length]?.run(async () => this.#isGone || answer());
  }

  #mayAsk({ request, resourceType }: JsonObject): boolean {
    const url = isPlainObject(request) ? String(request.url) : '';
    if (resourceType !== 'Document') return readShellAddress(url) !== undefined;
    const isAwaited = url === this.#awaited;
    if (isAwaited) this.#awaited = undefined;
    return isAwaited;
  }

  #end(): void {
    if (this.#isGone) return;
    this.#isGone = true;
    for (const stop of this.#stops) stop();
    this.closed(this.tab.browser.call('Target.disposeBrowserContext', { browserContextId: this.context }));
    for (const listener of [...this.#gone]) listener();
  }
}
