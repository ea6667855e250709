import type { WebDownloadRecord } from '../../../common/desktop/web-tab-record.ts';
import { errorText } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { hungText } from '../session/devtools-line.ts';
import type { SideTab } from '../session/side-tab.ts';

/** While the person has the tab before them, each picture costs it some of its smoothness. */
const gapMs = { shown: 300, parked: 100, atRest: 1000 };
const captureMs = 5000;
/** So long after it came to another host, a page may still show what stood there before. */
const arrivingMs = 1000;
const picture = { format: 'jpeg', quality: 45, optimizeForSpeed: true };

/**
 * Pictures of one tab, for somebody on another device, for as long as they differ. A screencast would make the tab stutter for
 * the person.
 */
export class TabCast {
  readonly #stops: (() => void)[];
  #hangs = false;
  #hasEnded = false;
  #host = '';
  #arrivedAt = Date.now();
  #lastPicture = '';
  #lastPage = '';
  #gapMs = 0;
  #wake = () => {};
  /** Grows while the viewer writes in a text field. */
  #editing?: number;

  constructor(
    readonly tab: SideTab,
    private readonly send: (update: JsonObject) => void,
    private readonly download: () => WebDownloadRecord | undefined,
  ) {
    this.#stops = [
      tab.cdp.on('Page.frameNavigated', () => (this.#editing = undefined)),
      tab.onEvent(() => this.#stir()),
      tab.onMutation(() => this.#stir()),
      tab.cdp.tab.onChange(() => this.#stir()),
    ];
    tab.watch(true);
  }

  /** Why the last picture is an old one. */
  get problem(): string | undefined {
    // Until then, the page answers nothing either.
    if (this.tab.cdp.tab.state.signIn) {
      return 'This site asks for a name and password. Answer it in the window of its PC.';
    }
    return this.#hangs ? hungText : undefined;
  }

  get page(): JsonObject {
    const { cdp, dialog } = this.tab;
    const { url, title, back, forward, loading } = cdp.tab.state;
    const editing = this.#editing;
    const { file, name, state = 'saving' } = this.download() ?? {};
    const saved = state !== 'saving' && { saved: { file, name, failed: state === 'failed' } };
    const more = { ...(dialog && { dialog }), ...(editing !== undefined && { editing }), ...saved };
    return { url, title, back, forward, loading, ...more };
  }

  /** Fails when the tab gives no picture at all. */
  async start(): Promise<void> {
    // The page would take itself for left, and show no caret.
    await this.tab.cdp.send('Emulation.setFocusEmulationEnabled', { enabled: true }).catch(() => {});
    if (!this.tab.dialog) await this.#capture();
    void this.#run();
  }

  /** After the viewer's input. */
  async noteInput(): Promise<void> {
    this.#stir();
    const isEditing = await this.tab.cdp.ask('editing', []).catch(() => false);
    if (!isEditing && this.#editing === undefined) return;
    this.#editing = isEditing ? Math.max(Date.now(), (this.#editing ?? 0) + 1) : undefined;
    this.#tell();
  }

  stop(): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    for (const stop of this.#stops) stop();
    this.tab.watch(false);
    this.#wake();
    this.tab.cdp.raw('Emulation.setFocusEmulationEnabled', { enabled: false }).catch(() => {});
  }

  async #run(): Promise<void> {
    while (!this.#hasEnded) {
      await this.#rest();
      // A page that asks something shows nothing new until it has its answer.
      if (this.#hasEnded || this.tab.dialog) continue;
      const isNew = await this.#capture().catch((error: unknown) => this.#failed(error));
      this.#gapMs = isNew ? 0 : Math.min(gapMs.atRest, 2 * this.#gapMs + 100);
      // The end of a download changes no picture.
      if (!this.#hasEnded) this.#tell();
    }
  }

  async #rest(): Promise<void> {
    const least = this.tab.cdp.tab.state.shown ? gapMs.shown : gapMs.parked;
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, Math.max(least, this.tab.dialog ? gapMs.atRest : this.#gapMs)).unref();
      this.#wake = () => {
        if (!this.#hasEnded && this.#gapMs <= least) return;
        clearTimeout(timer);
        resolve();
      };
    });
  }

  #stir(): void {
    this.#wake();
    this.#gapMs = 0;
    if (!this.#hasEnded) this.#tell();
  }

  /** A page that is only busy, or on its way to another one, is soon seen again. */
  #failed(error: unknown): false {
    if (errorText(error) === hungText && !this.#hasEnded) {
      this.#hangs = true;
      this.#tell();
    }
    return false;
  }

  /** Gives whether the tab looks other than before. */
  async #capture(): Promise<boolean> {
    const { cdp } = this.tab;
    const before = this.#settledHost();
    const [{ data }, sizes] = await Promise.all([
      cdp.send('Page.captureScreenshot', picture, captureMs),
      cdp.inWorld('[innerWidth, innerHeight, visualViewport?.scale]', { timeoutMs: captureMs }),
    ]);
    if (this.#hasEnded) return false;
    if (this.#hangs) {
      this.#hangs = false;
      this.#tell();
    }
    const site = before === this.#settledHost() ? before : '';
    const look = `${site} ${asText(data)}`;
    if (look === this.#lastPicture) return false;
    this.#lastPicture = look;
    const [deviceWidth, deviceHeight, pageScaleFactor] = sizes as number[];
    this.#tell({
      data,
      meta: { deviceWidth, deviceHeight, offsetTop: 0, pageScaleFactor, zoom: 1 },
      ...(site && { site }),
    });
    return true;
  }

  /** Whose page is surely what a picture shows; empty when that isn't sure. */
  #settledHost(): string {
    const host = urlHost(this.tab.cdp.mainUrl);
    if (host !== this.#host) this.#arrivedAt = Date.now();
    this.#host = host;
    return Date.now() - this.#arrivedAt >= arrivingMs ? host : '';
  }

  #tell(frame?: JsonObject): void {
    const { page, problem } = this;
    const text = JSON.stringify([page, problem]);
    if (!frame && text === this.#lastPage) return;
    this.#lastPage = text;
    this.send({ tab: this.tab.id, page, live: !problem, ...(problem && { error: problem }), ...(frame && { frame }) });
  }
}
