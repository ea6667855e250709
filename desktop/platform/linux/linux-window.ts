import { setTimeout as delay } from 'node:timers/promises';
import { asObject } from '../../../common/json.ts';
import type { AppPage } from '../chromium/app-page.ts';
import type { Rectangle, ShellWindow } from '../shell.ts';
import type { Frame, FrameEvent } from '../x11/frame.ts';
import type { View } from '../x11/view.ts';

const hangMs = 300;

type Change = 'focus' | 'blur' | 'move' | 'resize' | 'destroyed';

/** The app's window: a frame of this process with one view of the browser, which fills it. */
export class LinuxWindow implements ShellWindow {
  readonly state = { shown: false, focused: false, minimized: false, maximized: false, destroyed: false };
  readonly #changes = new Set<(what: Change) => void>();
  readonly #closeAsked = new Set<() => void>();
  #pixels = 1;
  normalBounds: Rectangle;

  constructor(
    readonly page: AppPage,
    readonly frame: Frame,
    private readonly view: View,
    private readonly onDestroyed: () => void,
  ) {
    this.normalBounds = frame.place;
    frame.onEvent((event) => void this.#hear(event).catch(() => {}));
    page.onButton((button) => {
      if (button === 'close') this.#askToClose();
      else if (button === 'minimize') this.minimize();
      else this.#toggleMaximized();
    });
  }

  show(): void {
    this.state.shown = true;
    this.frame.show();
  }

  hide(): void {
    this.state.shown = false;
    this.frame.hide();
  }

  focus(): void {
    this.state.shown = true;
    void this.frame.focus().catch(() => {});
  }

  move(place: Rectangle): void {
    this.frame.move(place);
  }

  minimize(): void {
    void this.frame.minimize().catch(() => {});
  }

  maximize(): void {
    void this.frame.setMaximized(true).catch(() => {});
  }

  restore(): void {
    this.focus();
  }

  destroy(): void {
    if (this.state.destroyed) return;
    this.state.destroyed = true;
    this.state.shown = false;
    this.frame.destroy();
    this.onDestroyed();
    this.#tell('destroyed');
  }

  setTitle(title: string): void {
    void this.frame.setTitle(title).catch(() => {});
  }

  setBackground(color: string): void {
    this.frame.setBackground(colorNumber(color));
  }

  setButtons(look: { symbols: string; height: number }): void {
    this.page.drawButtons(look);
  }

  /** How many of the screen's pixels make a point of the page. */
  async pixels(): Promise<number> {
    const asked = this.page.tab.call('Runtime.evaluate', { expression: 'devicePixelRatio' });
    const told = asked.then(({ result }) => void (this.#pixels = Number(asObject(result).value) || this.#pixels));
    // A page that hangs must not hold a website where it is.
    await Promise.race([told.catch(() => {}), delay(hangMs)]);
    return this.#pixels;
  }

  onCloseAsked(listener: () => void): () => void {
    this.#closeAsked.add(listener);
    return () => void this.#closeAsked.delete(listener);
  }

  onChange(listener: (what: Change) => void): () => void {
    this.#changes.add(listener);
    return () => void this.#changes.delete(listener);
  }

  async #hear(event: FrameEvent): Promise<void> {
    if (event === 'close') return this.#askToClose();
    if (event === 'double press') return this.#toggleMaximized();
    if (event === 'focus' || event === 'blur') this.state.focused = event === 'focus';
    // The window manager says so only after it has given the focus.
    if (event === 'focus') this.state.minimized = false;
    if (event === 'resize') {
      const { width, height } = this.frame.place;
      await this.view.setPlace({ x: 0, y: 0, width, height });
    }
    if (event === 'move' || event === 'resize' || event === 'state') {
      Object.assign(this.state, await this.frame.state());
      if (!this.state.maximized) this.normalBounds = this.frame.place;
    }
    if (event !== 'state') this.#tell(event);
  }

  #askToClose(): void {
    for (const listener of [...this.#closeAsked]) listener();
  }

  #toggleMaximized(): void {
    void this.frame.setMaximized(!this.state.maximized).catch(() => {});
  }

  #tell(what: Change): void {
    for (const listener of [...this.#changes]) listener(what);
  }
}

/** Of a color such as "#202020". */
export function colorNumber(color: string): number {
  return Number.parseInt(color.slice(1), 16) || 0;
}
