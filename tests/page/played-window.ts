import type { CDPSession, Dialog, Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import type { HostAdapter, HostSideView } from '../../common/desktop/host-adapter.ts';
import { humanId } from '../../common/ids.ts';
import type { JsonObject } from '../../common/json.ts';
import type { RpcRequest } from '../../common/rpc.ts';
import { systemClock } from '../../common/time/clock.ts';
import { addressToUrl } from '../../common/web-address.ts';
import { SideView } from '../../runtime/pane/live/side-view.ts';
import { type SharedSideMethod, sideHere } from '../../runtime/rpc/browser/side-here.ts';
import type { Viewer } from '../../runtime/rpc/browser/viewer.ts';
import type { Services } from '../../runtime/services.ts';
import { launchChromium } from '../support/launch-chromium.ts';

/** The window of the PC "Laptop", with one website in it: a page of a real Chromium. */
export class PlayedWindow {
  readonly #view: SideView;
  #tell = (_: JsonObject) => {};
  #dialog?: Dialog;
  #isCast = false;
  #edits = 0;
  #editing?: number;
  #saved?: JsonObject;
  #frame?: JsonObject;

  private constructor(
    readonly page: Page,
    readonly tab: string,
    private readonly devtools: CDPSession,
  ) {
    const sideView: HostSideView = {
      cast: (request) => this.#cast(request),
      input: async ({ commands }) => {
        for (const { method, params } of commands) await devtools.send(method, params as never);
        // A page that asks something answers nothing else.
        void this.#noteFocus();
      },
      nav: (request) => this.#navigate(request),
      onUpdate: (listener) => {
        this.#tell = listener;
        return () => {};
      },
    };
    const host = { sideView } as HostAdapter;
    const pcs = { nameOf: () => 'Laptop' } as Partial<Services['pcs']> as Services['pcs'];
    this.#view = new SideView({ host, clock: systemClock, pcs });
    devtools.on('Page.screencastFrame', ({ data, metadata, sessionId }) => {
      this.#frame = { data, meta: metadata };
      void devtools.send('Page.screencastFrameAck', { sessionId }).catch(() => {});
      void this.#push();
    });
    page.on('dialog', (dialog) => {
      this.#dialog = dialog;
      void this.#push();
    });
    page.on('load', () => void this.#push());
  }

  static async open(url: string, tab = 'web-a'): Promise<PlayedWindow> {
    const browser = await launchChromium();
    onTestFinished(() => browser.close());
    const page = await browser.newPage();
    await page.goto(url);
    return new PlayedWindow(page, tab, await page.context().newCDPSession(page));
  }

  saves(name: string): Promise<void> {
    this.#saved = { file: 0, name };
    return this.#push();
  }

  /** The answer to a page's call, as the runtime of the laptop gives it; nothing for other methods. */
  answer({ method, params }: RpcRequest): unknown {
    if (!Object.hasOwn(sideHere, method)) return undefined;
    const viewer: Viewer = {
      services: { sideView: this.#view } as Services,
      signal: new AbortController().signal,
      caller: 'phone',
      atWindow: true,
      isAgent: false,
      hands: { person: humanId, name: 'The owner' },
    };
    return sideHere[method as SharedSideMethod](params as never, viewer);
  }

  async #cast({ tab, on, view }: Parameters<HostSideView['cast']>[0]): Promise<unknown> {
    if (tab !== this.tab) throw Object.assign(new Error('That tab is closed.'), { code: 'not_found' });
    if (view) await this.page.setViewportSize(view);
    if (on !== this.#isCast) {
      this.#isCast = on;
      await (on
        ? this.devtools.send('Page.startScreencast', { format: 'jpeg', quality: 70 })
        : this.devtools.send('Page.stopScreencast'));
    }
    return { page: await this.#state() };
  }

  async #navigate({ url, action, dialog }: Parameters<HostSideView['nav']>[0]): Promise<void> {
    const asked = this.#dialog;
    if (dialog) this.#dialog = undefined;
    if (dialog) await (dialog === 'accept' ? asked?.accept() : asked?.dismiss());
    else if (url) await this.page.goto(addressToUrl(url));
    else if (action === 'back') await this.page.goBack();
    else if (action === 'forward') await this.page.goForward();
    else await this.page.reload();
    await this.#push();
  }

  async #noteFocus(): Promise<void> {
    const isField = await this.page
      .evaluate(() => document.activeElement?.matches('input, textarea'))
      .catch(() => false);
    this.#editing = isField ? ++this.#edits : undefined;
    await this.#push();
  }

  async #state(): Promise<JsonObject> {
    const { currentIndex, entries } = await this.devtools.send('Page.getNavigationHistory');
    const { url = '', title = '' } = entries[currentIndex] ?? {};
    return {
      url,
      title,
      back: currentIndex > 0,
      forward: currentIndex < entries.length - 1,
      ...(this.#dialog && { dialog: { type: this.#dialog.type(), message: this.#dialog.message() } }),
      ...(this.#editing && { editing: this.#editing }),
      ...(this.#saved && { saved: this.#saved }),
    };
  }

  async #push(): Promise<void> {
    const page = await this.#state().catch(() => undefined);
    if (page) this.#tell({ tab: this.tab, page, live: true, frame: this.#frame });
  }
}
