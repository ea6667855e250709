import x11, { type XEvent } from 'x11';
import type { Desk, Rect } from './desk.ts';
import { Edges } from './edges.ts';
import { passDrops } from './pass-drops.ts';
import { View } from './view.ts';

const byPerson = 1;
const mainButton = 1;
const doublePressMs = 400;
const pullPixels = 4;
const moveByPointer = 8;
const toRoot = 0x180000;
/** Modes and details of the events that tell of the focus. */
const [heldKeyboard, releasedKeyboard, toInside, byPointer] = [1, 2, 2, 5];
/** Who has the keyboard after a window that has gone. */
const [toPointer, toParent] = [1, 2];
const noDecorations = [2, 0, 0, 0, 0];
const asksForFocusItself = [1, 0, 0, 0, 0, 0, 0, 0, 0];

export interface FrameOptions {
  title: string;
  place: Rect;
  minimum: { width: number; height: number };
  background: number;
}

export type FrameEvent = 'close' | 'double press' | 'focus' | 'blur' | 'move' | 'resize' | 'state';

/** A window of this process, in which the browser's windows lie: so closing it can be refused. */
export class Frame {
  readonly id: number;
  readonly #desk: Desk;
  readonly #listeners = new Set<(event: FrameEvent) => void>();
  readonly #views = new Map<number, View>();
  readonly #stops: (() => void)[];
  readonly #edges: Edges;
  /** The app's own page, which fills it. */
  #first = 0;
  /** The view that gets what is typed, whenever the person is in this window. */
  #active = 0;
  #isInFront = false;
  /** While it is open, it gets what is typed. */
  #dialog = 0;
  #pressedAt = 0;
  /** A press where the pointer is pulls the whole window. */
  #isOnHandle = false;
  /** Where the person holds a handle or an edge, and what pulling it does. */
  #held?: { x: number; y: number; how: number };
  place: Rect;

  static async open(desk: Desk, options: FrameOptions): Promise<Frame> {
    const frame = new Frame(desk, options);
    await frame.#describe(options);
    frame.#stops.push(
      await passDrops(
        desk,
        frame.id,
        (x, y) => frame.#viewAt(x, y),
        // The person goes on there, while the program they have dragged from still has the keyboard.
        (view) => void frame.focus(view).catch(() => {}),
      ),
    );
    return frame;
  }

  private constructor(desk: Desk, { place, background }: FrameOptions) {
    this.#desk = desk;
    this.id = desk.client.AllocID();
    this.place = place;
    const { x, y, width, height } = place;
    const eventMask = x11.eventMask.StructureNotify | x11.eventMask.FocusChange | x11.eventMask.PropertyChange;
    const attributes = { backgroundPixel: background, eventMask };
    desk.do('CreateWindow', this.id, desk.root, x, y, width, height, 0, 0, 0, 0, attributes);
    this.#edges = new Edges(desk, this.id);
    this.#edges.fit(place);
    this.#edges.show(true);
    this.#stops = [desk.onEvent((event) => void this.#hear(event).catch(() => {}))];
  }

  onEvent(listener: (event: FrameEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  async setTitle(title: string): Promise<void> {
    await this.#desk.setProperty(this.id, '_NET_WM_NAME', 'UTF8_STRING', title);
    await this.#desk.setProperty(this.id, 'WM_NAME', 'STRING', title.replace(/[^\x20-\x7e]/g, '-'));
  }

  /** Squares, each with 4 bytes a pixel: how solid it is, red, green, blue. */
  async setIcons(icons: [width: number, height: number, pixels: Buffer][]): Promise<void> {
    const values = icons.flatMap(([width, height, pixels]) => [
      width,
      height,
      ...Array.from({ length: width * height }, (_, at) => pixels.readUInt32BE(at * 4)),
    ]);
    await this.#desk.setProperty(this.id, '_NET_WM_ICON', 'CARDINAL', values);
  }

  show(): void {
    this.#desk.do('MapWindow', this.id);
  }

  hide(): void {
    void this.#tellManager('WM_CHANGE_STATE', [0]).catch(() => {});
    this.#desk.do('UnmapWindow', this.id);
  }

  move({ x, y, width, height }: Rect): void {
    this.#desk.do('MoveResizeWindow', this.id, x, y, width, height);
  }

  /** Seen for a moment before the page has painted. */
  setBackground(background: number): void {
    this.#desk.do('ChangeWindowAttributes', this.id, { backgroundPixel: background });
  }

  /** To the front, wherever the person is, and to the app's own page unless it is to another view. */
  async focus(view = this.#first): Promise<void> {
    // At once, for what the person types next.
    this.turnTo(view);
    this.show();
    await this.#tellManager('_NET_ACTIVE_WINDOW', [byPerson, 0, 0]);
    this.#focusActive();
  }

  /** This view gets what is typed: at once if the person is here, else when they come back. */
  turnTo(window: number): void {
    this.#activate(window);
    if (this.#isInFront) this.#focusActive();
  }

  async minimize(): Promise<void> {
    await this.#tellManager('WM_CHANGE_STATE', [3]);
  }

  async setMaximized(maximized: boolean): Promise<void> {
    const names = ['_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_MAXIMIZED_HORZ'];
    const states = await Promise.all(names.map((name) => this.#desk.atom(name)));
    await this.#tellManager('_NET_WM_STATE', [maximized ? 1 : 0, ...states, byPerson]);
  }

  async state(): Promise<{ maximized: boolean; minimized: boolean }> {
    const states = await this.#desk.property(this.id, '_NET_WM_STATE');
    const [maximized, hidden] = await Promise.all(
      ['_NET_WM_STATE_MAXIMIZED_VERT', '_NET_WM_STATE_HIDDEN'].map((name) => this.#desk.atom(name)),
    );
    return { maximized: states.includes(Number(maximized)), minimized: states.includes(Number(hidden)) };
  }

  /** Puts a window of a browser into this one, over those that are there. */
  async adopt(window: number, place: Rect, home?: number): Promise<View> {
    const view = View.nest(this.#desk, this.id, window, home);
    this.#views.set(window, view);
    this.#first ||= window;
    if (!this.#active) this.#activate(window);
    this.#edges.raise();
    await view.setPlace(place);
    return view;
  }

  /** Gives a window back, to where its home is. */
  release(window: number): void {
    const view = this.#views.get(window);
    if (this.#active === window) this.turnTo(this.#first);
    this.#views.delete(window);
    view?.leave();
  }

  /** The browser names its own window as the one below its dialog, which lies in ours and is unknown to the window manager. */
  async putBelow(dialog: number): Promise<void> {
    this.#dialog = dialog;
    this.#desk.do('ChangeWindowAttributes', dialog, { eventMask: x11.eventMask.StructureNotify });
    await this.#desk.setProperty(dialog, 'WM_TRANSIENT_FOR', 'WINDOW', [this.id]);
  }

  setOnHandle(isOnHandle: boolean): void {
    this.#isOnHandle = isOnHandle;
    const first = this.#views.get(this.#first);
    first?.takePresses(isOnHandle || !first.hasFocus);
  }

  destroy(): void {
    for (const stop of this.#stops) stop();
    for (const view of this.#views.values()) view.leave();
    this.#desk.do('DestroyWindow', this.id);
  }

  async #describe({ title, minimum }: FrameOptions): Promise<void> {
    const { id } = this;
    const desk = this.#desk;
    const [close, focus] = await Promise.all([desk.atom('WM_DELETE_WINDOW'), desk.atom('WM_TAKE_FOCUS')]);
    await desk.setProperty(id, 'WM_PROTOCOLS', 'ATOM', [close, focus]);
    await desk.setProperty(id, 'WM_HINTS', 'WM_HINTS', asksForFocusItself);
    await desk.setProperty(id, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', noDecorations);
    await desk.setProperty(id, '_NET_WM_PID', 'CARDINAL', [process.pid]);
    await desk.setProperty(id, 'WM_CLASS', 'STRING', 'tamsel\0Tamsel\0');
    const { width, height } = minimum;
    const minimumAndPlace = 16 | 1;
    await desk.setProperty(id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', [
      minimumAndPlace,
      0,
      0,
      0,
      0,
      width,
      height,
      ...Array<number>(11).fill(0),
    ]);
    await this.setTitle(title);
  }

  async #hear(event: XEvent): Promise<void> {
    const { name, wid } = event;
    const view = this.#views.get(wid);
    if (name === 'ButtonPress' && view) return this.#press(event);
    const how = name === 'ButtonPress' && event.keycode === mainButton ? this.#edges.numberOf(wid) : undefined;
    if (how !== undefined) this.#held = { x: event.rootx, y: event.rooty, how };
    if ((name === 'UnmapNotify' || name === 'ReparentNotify') && view) {
      const isBack = await view.takeBack(event);
      if (isBack && wid === this.#active && this.#isInFront) this.#focusActive();
    }
    if ((name === 'FocusIn' || name === 'FocusOut') && view && movesFocus(event)) {
      view.hasFocus = name === 'FocusIn';
      view.takePresses((this.#isOnHandle && wid === this.#first) || !view.hasFocus);
    }
    if (name === 'ConfigureNotify') this.#views.get(event.wid1 ?? 0)?.keepPlace(event);
    if (name === 'ButtonRelease') this.#held = undefined;
    if (name === 'MotionNotify') return this.#pull(event);
    if (wid === this.#dialog && name === 'DestroyNotify') this.#dialog = 0;
    if (wid !== this.id) return;
    if ((name === 'FocusIn' || name === 'FocusOut') && movesFocus(event)) {
      this.#isInFront = name === 'FocusIn';
      this.#tell(this.#isInFront ? 'focus' : 'blur');
    }
    if (name === 'PropertyNotify' && event.atom === (await this.#desk.atom('_NET_WM_STATE'))) {
      this.#edges.show(!(await this.state()).maximized);
      this.#tell('state');
    }
    if (name === 'ConfigureNotify') await this.#moved(event);
    if (name === 'ClientMessage' && event.message_type === (await this.#desk.atom('WM_PROTOCOLS'))) {
      if (event.data[0] === (await this.#desk.atom('WM_DELETE_WINDOW'))) this.#tell('close');
      else this.#focusActive();
    }
  }

  /** A press gives its view what is typed from now on, and goes on to the page, unless it pulls the whole window. */
  #press({ wid, rootx, rooty, keycode, time }: XEvent): void {
    const desk = this.#desk;
    this.#activate(wid);
    this.#focusActive();
    if (!this.#isOnHandle || wid !== this.#first || keycode !== mainButton) {
      desk.do('AllowEvents', 2, 0);
      return;
    }
    const isDouble = time - this.#pressedAt < doublePressMs;
    this.#pressedAt = isDouble ? 0 : time;
    this.#held = isDouble ? undefined : { x: rootx, y: rooty, how: moveByPointer };
    if (isDouble) this.#tell('double press');
    desk.do('AllowEvents', 0, 0);
  }

  /** Only now the window manager takes over: had the button been released before, the window would stick to the pointer. */
  async #pull({ rootx, rooty }: XEvent): Promise<void> {
    const held = this.#held;
    if (!held || Math.hypot(rootx - held.x, rooty - held.y) < pullPixels) return;
    this.#held = undefined;
    this.#desk.do('UngrabPointer', 0);
    await this.#tellManager('_NET_WM_MOVERESIZE', [held.x, held.y, held.how, 1, byPerson]);
  }

  async #moved({ width, height }: XEvent): Promise<void> {
    const before = this.place;
    this.#edges.fit({ width, height });
    this.place = { ...(await this.#desk.placeOnScreen(this.id)), width, height };
    const isResized = before.width !== width || before.height !== height;
    this.#tell(isResized ? 'resize' : 'move');
    for (const view of this.#views.values()) await view.tellPlace();
  }

  /** The view below a place on the screen, or 0. */
  #viewAt(x: number, y: number): number {
    const found = [...this.#views].reverse().find(([, view]) => view.covers(x - this.place.x, y - this.place.y));
    return found?.[0] ?? 0;
  }

  #activate(window: number): void {
    if (window === this.#active) return;
    const before = this.#views.get(this.#active);
    this.#active = window;
    before?.onActive?.(false);
    this.#views.get(window)?.onActive?.(true);
  }

  #focusActive(): void {
    // A view that closes by itself leaves the keyboard in this window. Nothing else would bring it back.
    if (this.#dialog) this.#desk.do('SetInputFocus', this.#dialog, toPointer);
    else if (this.#active) this.#desk.do('SetInputFocus', this.#active, toParent);
  }

  async #tellManager(message: string, data: number[]): Promise<void> {
    const type = await this.#desk.atom(message);
    const values = [...data, 0, 0, 0, 0, 0].slice(0, 5);
    this.#desk.do('SendClientMessage', this.#desk.root, this.id, type, 32, values, toRoot);
  }

  #tell(event: FrameEvent): void {
    for (const listener of [...this.#listeners]) listener(event);
  }
}

/** Not so while a program holds the keyboard for a moment, nor for a window that the pointer lies in or that is inside. */
function movesFocus({ mode = 0, detail = 0 }: XEvent): boolean {
  return mode !== heldKeyboard && mode !== releasedKeyboard && detail !== toInside && detail < byPointer;
}
