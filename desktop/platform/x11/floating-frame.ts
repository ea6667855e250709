import x11, { type XEvent } from 'x11';
import type { Desk, Rect } from './desk.ts';
import { View } from './view.ts';

const [visibilityChange, fullyVisible] = [0x10000, 0];
/** Two windows that both want to be in front must not fight over it all the time. */
const raiseMs = 500;
const [bounding, set] = [0, 0];

interface Shape {
  Rectangles(how: number, kind: number, window: number, x: number, y: number, parts: number[][]): void;
}

/**
 * A window over all others, of which the window manager knows nothing: it has no frame and no place in the taskbar, and a
 * click on it leaves the keyboard where it is.
 */
export class FloatingFrame {
  readonly #id: number;
  readonly #view: View;
  readonly #stop: () => void;
  #raisedAt = 0;
  #raise?: NodeJS.Timeout;
  #isBelow = false;
  /** Who had the keyboard before this window took it. */
  #before?: number;
  place: Rect = { x: 0, y: 0, width: 1, height: 1 };
  #radius = 0;
  #isClear = false;

  static async open(desk: Desk, window: number, title: string): Promise<FloatingFrame> {
    const frame = new FloatingFrame(desk, window, await desk.ask<Shape>('require', 'shape'));
    await desk.setProperty(frame.#id, '_NET_WM_NAME', 'UTF8_STRING', title);
    await desk.setProperty(frame.#id, 'WM_CLASS', 'STRING', 'tamsel-floating\0Tamsel\0');
    return frame;
  }

  private constructor(
    private readonly desk: Desk,
    private readonly window: number,
    private readonly shape: Shape,
  ) {
    this.#id = desk.client.AllocID();
    const eventMask = visibilityChange | x11.eventMask.StructureNotify;
    desk.do('CreateWindow', this.#id, desk.root, 0, 0, 1, 1, 0, 0, 0, 0, { overrideRedirect: 1, eventMask });
    this.#view = View.nest(desk, this.#id, window);
    this.#view.takePresses(false);
    this.#stop = desk.onEvent((event) => this.#hear(event));
  }

  async move(place: Rect, radius: number): Promise<void> {
    const { x, y, width, height } = place;
    this.place = place;
    this.#radius = radius;
    this.desk.do('MoveResizeWindow', this.#id, x, y, width, height);
    this.#reshape();
    await this.#view.setPlace({ x: 0, y: 0, width, height });
  }

  /** With `typing`, it gets what the person types, also when they come back to it later by a click. */
  async show(typing: boolean): Promise<void> {
    const { desk } = this;
    desk.do('MapWindow', this.#id);
    desk.do('RaiseWindow', this.#id);
    if (!typing) return this.#giveBack();
    const { focus } = await desk.ask<{ focus: number }>('GetInputFocus');
    if (focus !== this.window) this.#before = focus;
    this.#view.takePresses(true);
    desk.do('SetInputFocus', this.window, 1);
  }

  async hide(): Promise<void> {
    await this.#giveBack();
    this.desk.do('UnmapWindow', this.#id);
  }

  /** A window that is hidden would lose the keyboard, and the page a press that is still held. */
  setClear(isClear: boolean): void {
    this.#isClear = isClear;
    this.#reshape();
  }

  /** While its own menu is open, which lies over it. */
  setBelow(isBelow: boolean): void {
    this.#isBelow = isBelow;
    if (!isBelow) this.#raiseSoon();
  }

  destroy(): void {
    clearTimeout(this.#raise);
    this.#stop();
    this.desk.do('DestroyWindow', this.#id);
  }

  #reshape(): void {
    const rows = this.#isClear ? [] : roundedRows(this.place, this.#radius);
    this.shape.Rectangles(set, bounding, this.#id, 0, 0, rows);
  }

  async #giveBack(): Promise<void> {
    const { desk } = this;
    const before = this.#before;
    this.#before = undefined;
    this.#view.takePresses(false);
    // Unless the person has turned to another window by themselves.
    const { focus } = await desk.ask<{ focus: number }>('GetInputFocus');
    if (before !== undefined && focus === this.window) desk.do('SetInputFocus', before, 1);
  }

  #hear({ name, wid, ...event }: XEvent & { state?: number }): void {
    const { desk } = this;
    if (name === 'ButtonPress' && wid === this.window) {
      desk.do('SetInputFocus', this.window, 1);
      desk.do('AllowEvents', 2, 0);
    }
    if ((name === 'UnmapNotify' || name === 'ReparentNotify') && wid === this.window)
      void this.#view.takeBack({ name, wid, ...event }).catch(() => {});
    if ((name === 'FocusIn' || name === 'FocusOut') && wid === this.window && this.#before !== undefined)
      this.#view.takePresses(name === 'FocusOut');
    if (name === 'VisibilityNotify' && wid === this.#id && event.state !== fullyVisible) this.#raiseSoon();
  }

  #raiseSoon(): void {
    clearTimeout(this.#raise);
    const wait = Math.max(0, this.#raisedAt + raiseMs - Date.now());
    this.#raise = setTimeout(() => {
      this.#raisedAt = Date.now();
      if (!this.#isBelow) this.desk.do('RaiseWindow', this.#id);
    }, wait);
  }
}

function roundedRows({ width, height }: Rect, wanted: number): number[][] {
  const radius = Math.min(wanted, width / 2, height / 2);
  return Array.from({ length: height }, (_, row) => {
    const fromMiddle = Math.max(radius - (row + 0.5), row + 0.5 - (height - radius), 0);
    const inset = Math.round(radius - Math.sqrt(radius ** 2 - fromMiddle ** 2));
    return [inset, row, width - 2 * inset, 1];
  });
}
