import type { Rectangle } from '../../shell.ts';
import type { WebPlace } from '../../web-tabs.ts';
import type { View } from '../../x11/view.ts';
import type { LinuxWindow } from '../linux-window.ts';
import type { TabsBrowser } from './tabs-browser.ts';

/** Over the app's page, or out of sight. */
export type Stand = { at: WebPlace } | { paints: boolean; size?: { width: number; height: number } };

/** The browser's own dialogs: for what a page asks by `confirm` and its like, and before it opens another program. */
export const dialogWidths = { page: 470, program: 640 };

/** In a narrower place, the buttons of such a dialog would be cut off. */
export function withRoomToAsk(where: Stand, needed: number): Stand {
  if (!('at' in where) || where.at.width >= needed) return where;
  const { x, width } = where.at;
  return { at: { ...where.at, x: Math.max(0, x + width - needed), width: needed } };
}

/** Where the window of one website stands. */
export class TabView {
  #wanted?: Stand;
  #isMoving = false;
  #wantsFocus = false;
  #view?: View;

  constructor(
    private readonly browser: TabsBrowser,
    private readonly window: number,
    private over: LinuxWindow,
    private readonly onFocus: (has: boolean) => void,
  ) {}

  stand(where: Stand): void {
    this.#wanted = where;
    if (!('at' in where)) this.#wantsFocus = false;
    void this.#move().catch(() => {});
  }

  /** Into another window, after the first has closed and the page has left it. */
  moveTo(window: LinuxWindow): void {
    this.over = window;
  }

  /** Its window has closed, or its page. */
  leave(): void {
    if (this.#view) this.over.frame.release(this.window);
    this.#view = undefined;
  }

  focus(): void {
    this.#wantsFocus = true;
    void this.#move().catch(() => {});
  }

  /** While the person pulls at a border, only the last place counts. */
  async #move(): Promise<void> {
    if (this.#isMoving) return;
    this.#isMoving = true;
    try {
      for (let done: Stand | undefined; done !== this.#wanted; ) {
        done = this.#wanted;
        if (done && 'at' in done) await this.#show(done.at);
        else if (done) await this.#hide(done);
      }
    } finally {
      this.#isMoving = false;
    }
    if (!this.#wantsFocus || !this.#view) return;
    this.#wantsFocus = false;
    this.over.frame.turnTo(this.window);
  }

  async #show({ cut = 0, ...at }: WebPlace): Promise<void> {
    if (this.over.state.destroyed) return;
    const pixels = await this.over.pixels();
    const whole = scaled(at, pixels);
    const above = Math.min(Math.round(cut * pixels), whole.height - 1);
    const place = { ...whole, y: whole.y + above, height: whole.height - above };
    if (this.#view) return this.#view.setPlace(place, above);
    await this.#setHidden(false);
    this.#view = await this.over.frame.adopt(this.window, place, this.browser.windows.attic);
    this.#view.onActive = this.onFocus;
    if (above > 0) await this.#view.setPlace(place, above);
  }

  async #hide({ paints, size }: Exclude<Stand, { at: WebPlace }>): Promise<void> {
    const { desk } = this.browser;
    this.leave();
    if (size) {
      const { width, height } = scaled({ x: 0, y: 0, ...size }, this.browser.home.pixels);
      desk.do('ResizeWindow', this.window, width, height);
    }
    await this.#setHidden(!paints);
  }

  /** As a window manager does with a minimized window: its page rests, and says that it is hidden. */
  async #setHidden(hidden: boolean): Promise<void> {
    const { desk } = this.browser;
    const states = hidden ? [await desk.atom('_NET_WM_STATE_HIDDEN')] : [];
    await desk.setProperty(this.window, '_NET_WM_STATE', 'ATOM', states);
  }
}

function scaled({ x, y, width, height }: Rectangle, pixels: number): Rectangle {
  const [left = 0, top = 0, right = 0, bottom = 0] = [x, y, x + width, y + height].map((at) => Math.round(at * pixels));
  return { x: left, y: top, width: Math.max(1, right - left), height: Math.max(1, bottom - top) };
}
