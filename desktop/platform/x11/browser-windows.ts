import { setTimeout as delay } from 'node:timers/promises';
import x11, { type XEvent } from 'x11';
import type { Desk } from './desk.ts';

/** Browsers make some of this size for themselves. Windows of pages are born even smaller. */
const helperSize = 10;
const toolsName = 'DevToolsApp';
const quickTries = 20;
const maxTries = 1_000;
const pauseMs = 5;
/** From a window's states. */
const removes = 0;

/**
 * Catches the windows of our own browser as they are made, before the window manager has them. Its dialogs alone, such
 * as the one for files, and its developer tools stay windows of the desktop.
 */
export class BrowserWindows {
  /** The one that the browser begins with. */
  readonly first: Promise<number>;
  #catchFirst?: (window: number) => void;
  readonly #stop: () => void;
  /** A window that is never shown. */
  readonly attic: number;
  readonly #caught = new Set<number>();
  readonly #managed = new Set<number>();
  onDialog?: (window: number) => Promise<void>;

  constructor(
    private readonly desk: Desk,
    private readonly pid: () => number | undefined,
  ) {
    this.first = new Promise((resolve) => (this.#catchFirst = resolve));
    this.attic = desk.client.AllocID();
    desk.do('CreateWindow', this.attic, desk.root, 0, 0, 1, 1, 0, 0, 0, 0, {});
    desk.do('ChangeWindowAttributes', desk.root, { eventMask: x11.eventMask.SubstructureNotify });
    this.#stop = desk.onEvent((event) => {
      const step = event.name === 'ClientMessage' ? this.#followState(event) : this.#look(event);
      void step.catch(() => {});
    });
  }

  stop(): void {
    this.#stop();
  }

  /** The caught one of this width, which must be nobody's yet. Nothing else tells which page a window shows. */
  async take(width: number): Promise<number> {
    for (let tries = 0; tries < maxTries; tries++) {
      for (const window of this.#caught) {
        const place = await this.desk.ask<{ width: number }>('GetGeometry', window).catch(() => undefined);
        if (!place) this.#caught.delete(window);
        // Sizes are rounded on screens with small pixels.
        else if (Math.abs(place.width - width) <= 2 && this.#caught.delete(window)) return window;
      }
      await delay(pauseMs);
    }
    throw new Error('The browser made no window for this page.');
  }

  async #look({ name, parent, overrideRedirect, width, wid }: XEvent): Promise<void> {
    const { desk } = this;
    if (name !== 'CreateNotify' || parent !== desk.root || overrideRedirect || width === helperSize) return;
    const number = (property: string) => this.#told(async () => (await desk.property(wid, property))[0]);
    if ((await number('_NET_WM_PID')) !== this.pid()) return;
    if ((await number('_NET_WM_WINDOW_TYPE')) === (await desk.atom('_NET_WM_WINDOW_TYPE_DIALOG'))) {
      if (await number('WM_TRANSIENT_FOR')) await this.onDialog?.(wid);
      return;
    }
    const text = (property: string) => this.#told(() => desk.text(wid, property));
    // Only those with pages have one; a video that the person has taken out of its page has none.
    if (!(await text('WM_WINDOW_ROLE')) || (await text('WM_NAME')) === toolsName) return;
    // A window manager that comes only now leaves it alone.
    desk.do('ChangeWindowAttributes', wid, { overrideRedirect: 1 });
    desk.do('ReparentWindow', wid, this.attic, 0, 0);
    this.#caught.add(wid);
    this.#managed.add(wid);
    this.#catchFirst?.(wid);
    this.#catchFirst = undefined;
  }

  /**
   * A page in full screen fills its place and no more: the window manager knows nothing of this window. The browser tells
   * the page that it is over with the next change of its size, which the view takes back.
   */
  async #followState({ wid, message_type, data: [how, state] }: XEvent): Promise<void> {
    const { desk } = this;
    if (!this.#managed.has(wid) || how !== removes || message_type !== (await desk.atom('_NET_WM_STATE'))) return;
    if (state !== (await desk.atom('_NET_WM_STATE_FULLSCREEN'))) return;
    const { width, height } = await desk.ask<{ width: number; height: number }>('GetGeometry', wid);
    desk.do('ResizeWindow', wid, width, height + 1);
  }

  /** What a program says of a window right after it has made it; on a busy PC that may take many seconds. */
  async #told<Value>(read: () => Promise<Value>): Promise<Value | undefined> {
    for (let tries = 0; tries < maxTries || this.#catchFirst; tries++) {
      const value = await read();
      if (value) return value;
      if (tries >= quickTries) await delay(pauseMs);
    }
    return undefined;
  }
}
