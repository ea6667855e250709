import { setTimeout as delay } from 'node:timers/promises';
import x11, { type XEvent } from 'x11';
import type { Desk } from './desk.ts';

/** Browsers make small ones for themselves. */
const smallestReal = 11;
const quickTries = 20;
const maxTries = 1_000;
const pauseMs = 5;

/** Catches the windows of our own browser as they are made, before the window manager has them. */
export class BrowserWindows {
  readonly #caught: number[] = [];
  readonly #waiting: ((window: number) => void)[] = [];
  readonly #stop: () => void;
  /** A window that is never shown. */
  readonly #attic: number;

  constructor(
    private readonly desk: Desk,
    private readonly pid: () => number | undefined,
  ) {
    this.#attic = desk.client.AllocID();
    desk.do('CreateWindow', this.#attic, desk.root, 0, 0, 1, 1, 0, 0, 0, 0, {});
    desk.do('ChangeWindowAttributes', desk.root, { eventMask: x11.eventMask.SubstructureNotify });
    this.#stop = desk.onEvent((event) => void this.#look(event).catch(() => {}));
  }

  next(): Promise<number> {
    const caught = this.#caught.shift();
    return caught ? Promise.resolve(caught) : new Promise((resolve) => this.#waiting.push(resolve));
  }

  stop(): void {
    this.#stop();
  }

  async #look({ name, parent, overrideRedirect, width, wid }: XEvent): Promise<void> {
    if (name !== 'CreateNotify' || parent !== this.desk.root || overrideRedirect || width < smallestReal) return;
    if (!(await this.#isOurs(wid))) return;
    this.desk.do('ReparentWindow', wid, this.#attic, 0, 0);
    const waiting = this.#waiting.shift();
    if (waiting) waiting(wid);
    else this.#caught.push(wid);
  }

  /** The browser says whose a window is right after it has made it; on a busy PC that may take a while. */
  async #isOurs(window: number): Promise<boolean> {
    for (let tries = 0; tries < maxTries; tries++) {
      const [pid] = await this.desk.property(window, '_NET_WM_PID');
      if (pid) return pid === this.pid();
      if (tries >= quickTries) await delay(pauseMs);
    }
    return false;
  }
}
