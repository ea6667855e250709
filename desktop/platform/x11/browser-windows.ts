import { setTimeout as delay } from 'node:timers/promises';
import x11, { type XEvent } from 'x11';
import type { Desk } from './desk.ts';

/** Browsers make small ones for themselves. */
const smallestReal = 11;
const quickTries = 20;
const maxTries = 1_000;
const pauseMs = 5;

/**
 * Catches the windows of our own browser as they are made, before the window manager has them. Its dialogs alone, such
 * as the one for files, stay windows of the desktop.
 */
export class BrowserWindows {
  /** The one that the browser begins with. */
  readonly first: Promise<number>;
  #catchFirst?: (window: number) => void;
  readonly #stop: () => void;
  /** A window that is never shown. */
  readonly #attic: number;
  onDialog?: (window: number) => Promise<void>;

  constructor(
    private readonly desk: Desk,
    private readonly pid: () => number | undefined,
  ) {
    this.first = new Promise((resolve) => (this.#catchFirst = resolve));
    this.#attic = desk.client.AllocID();
    desk.do('CreateWindow', this.#attic, desk.root, 0, 0, 1, 1, 0, 0, 0, 0, {});
    desk.do('ChangeWindowAttributes', desk.root, { eventMask: x11.eventMask.SubstructureNotify });
    this.#stop = desk.onEvent((event) => void this.#look(event).catch(() => {}));
  }

  stop(): void {
    this.#stop();
  }

  async #look({ name, parent, overrideRedirect, width, wid }: XEvent): Promise<void> {
    const { desk } = this;
    if (name !== 'CreateNotify' || parent !== desk.root || overrideRedirect || width < smallestReal) return;
    if ((await this.#told(wid, '_NET_WM_PID')) !== this.pid()) return;
    if ((await this.#told(wid, '_NET_WM_WINDOW_TYPE')) === (await desk.atom('_NET_WM_WINDOW_TYPE_DIALOG'))) {
      if (await this.#told(wid, 'WM_TRANSIENT_FOR')) await this.onDialog?.(wid);
      return;
    }
    desk.do('ReparentWindow', wid, this.#attic, 0, 0);
    this.#catchFirst?.(wid);
    this.#catchFirst = undefined;
  }

  /** What a program says of a window right after it has made it; on a busy PC that may take many seconds. */
  async #told(window: number, property: string): Promise<number | undefined> {
    for (let tries = 0; tries < maxTries || this.#catchFirst; tries++) {
      const [value] = await this.desk.property(window, property);
      if (value) return value;
      if (tries >= quickTries) await delay(pauseMs);
    }
    return undefined;
  }
}
