import x11, { type XEvent } from 'x11';
import type { Desk, Rect } from './desk.ts';

const anyButton = 0;
const anyModifier = 0x8000;
/** Quicker changes of its size become one to the browser. */
const backMs = 100;
const whilePressed = x11.eventMask.ButtonPress | x11.eventMask.ButtonRelease | x11.eventMask.Button1Motion;

/** A window of the browser inside ours. What the browser draws above its page is cut off. */
export class View {
  #place: Rect = { x: 0, y: 0, width: 1, height: 1 };
  #bars = 0;
  #takesPresses = false;
  #hasLeft = false;
  #back?: NodeJS.Timeout;
  hasFocus = false;
  /** It gets what the person types in this window, or no longer. */
  onActive?: (is: boolean) => void;

  /** `home` is where it goes in the end, if it is to outlive the frame. */
  static nest(desk: Desk, frame: number, window: number, home = 0): View {
    const clip = desk.client.AllocID();
    desk.do('CreateWindow', clip, frame, 0, 0, 1, 1, 0, 0, 0, 0, { eventMask: x11.eventMask.SubstructureNotify });
    desk.do('ReparentWindow', window, clip, 0, 0);
    desk.do('ChangeWindowAttributes', window, { eventMask: x11.eventMask.FocusChange });
    for (const id of [window, clip]) desk.do('MapWindow', id);
    const view = new View(desk, { window, clip, home });
    view.takePresses(true);
    return view;
  }

  private constructor(
    private readonly desk: Desk,
    private readonly ids: { window: number; clip: number; home: number },
  ) {}

  leave(): void {
    const { desk } = this;
    const { window, clip, home } = this.ids;
    if (!home) return;
    this.#hasLeft = true;
    this.takePresses(false);
    desk.do('ChangeWindowAttributes', window, { eventMask: 0 });
    desk.do('ReparentWindow', window, home, 0, 0);
    desk.do('DestroyWindow', clip);
    this.hasFocus = false;
  }

  /**
   * On a busy PC the window manager may have had the window first. As it lets go, or takes it once more, the window is
   * hidden or lies elsewhere. False when it has only come here.
   */
  async takeBack(event: XEvent): Promise<boolean> {
    const { desk } = this;
    const { window, clip } = this.ids;
    if (event.parent === clip) return false;
    const { parent } = await desk.ask<{ parent: number }>('QueryTree', window);
    if (this.#hasLeft) return false;
    if (parent !== clip) desk.do('ReparentWindow', window, clip, 0, -this.#bars);
    desk.do('MapWindow', window);
    if (parent !== clip) await this.setPlace(this.#place);
    return true;
  }

  /**
   * Each press waits for this process before it reaches the page, and until then the mouse stands still in every program:
   * so presses are taken only where they do more than the page knows.
   */
  takePresses(takes: boolean): void {
    if (takes === this.#takesPresses) return;
    this.#takesPresses = takes;
    const { window } = this.ids;
    if (takes) this.desk.do('GrabButton', window, 0, whilePressed, 0, 1, 0, 0, anyButton, anyModifier);
    else this.desk.do('UngrabButton', window, anyButton, anyModifier);
  }

  covers(x: number, y: number): boolean {
    const { x: left, y: top, width, height } = this.#place;
    return x >= left && y >= top && x < left + width && y < top + height;
  }

  async setPlace(place: Rect, bars = this.#bars): Promise<void> {
    this.#place = place;
    this.#bars = bars;
    const { x, y, width, height } = place;
    this.desk.do('MoveResizeWindow', this.ids.clip, x, y, width, height);
    this.desk.do('MoveResizeWindow', this.ids.window, 0, -bars, width, height + bars);
    await this.tellPlace();
  }

  /** Many a sign-in gives its window another size or place. Here, a part of the page would be missing then. */
  keepPlace({ x, y, width, height }: Rect): void {
    const isThere = x === 0 && y === -this.#bars && width === this.#place.width;
    if (this.#back || (isThere && height === this.#place.height + this.#bars)) return;
    this.#back = setTimeout(() => {
      this.#back = undefined;
      if (!this.#hasLeft) void this.setPlace(this.#place).catch(() => {});
    }, backMs).unref();
  }

  /** The browser opens menus and lists by its place on the screen, and learns that from this event alone. */
  async tellPlace(): Promise<void> {
    const { window } = this.ids;
    const { width, height } = this.#place;
    const at = await this.desk.placeOnScreen(window);
    const size = { width, height: height + this.#bars };
    const event = { name: 'ConfigureNotify', wid: window, wid1: window, ...at, ...size };
    this.desk.do('SendEvent', window, false, x11.eventMask.StructureNotify, event);
  }
}
