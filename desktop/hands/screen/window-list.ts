import type { ScreenRecord, WindowRecord } from '../../../common/desktop/hands.ts';
import { X11Screens } from '../../platform/linux/services/screen/screens.ts';
import type { Doorman } from './doorman.ts';
import { programName, type WindowFacts } from './window-facts.ts';

/** Of a message to the window manager: a program that acts for the person. */
const fromPager = 2;
const toRoot = 0x180000;
const [iconic, add, remove] = [3, 1, 0];

/** The windows as the window manager lists them. */
export class WindowList {
  constructor(
    private readonly facts: WindowFacts,
    private readonly doorman: Doorman,
  ) {}

  async screens(): Promise<ScreenRecord[]> {
    const screens = await new X11Screens(this.facts.desk).list();
    return screens.map(({ area, primary }, index) => ({ index, ...area, ...(primary && { primary }) }));
  }

  /** The one in front first. */
  async list(): Promise<WindowRecord[]> {
    const { facts } = this;
    const { root } = facts.desk;
    const [stacked, listed, front] = await Promise.all([
      facts.numbers(root, '_NET_CLIENT_LIST_STACKING'),
      facts.numbers(root, '_NET_CLIENT_LIST'),
      this.front(),
    ]);
    const windows = stacked.length > 0 ? stacked : listed;
    return Promise.all(windows.reverse().map((window) => this.record(window, window === front)));
  }

  /** 0 when none is. */
  async front(): Promise<number> {
    return (await this.facts.numbers(this.facts.desk.root, '_NET_ACTIVE_WINDOW'))[0] ?? 0;
  }

  /** Minimized ones are, too. */
  async isOpen(window: number): Promise<boolean> {
    return (await this.facts.numbers(this.facts.desk.root, '_NET_CLIENT_LIST')).includes(window);
  }

  async placeOf(window: number): Promise<{ x: number; y: number; width: number; height: number }> {
    const { desk } = this.facts;
    const [{ x, y }, { width, height }] = await Promise.all([
      desk.placeOnScreen(window),
      desk.ask<{ width: number; height: number }>('GetGeometry', window),
    ]);
    return { x, y, width, height };
  }

  async bringToFront(window: number): Promise<boolean> {
    await this.#tell(window, '_NET_ACTIVE_WINDOW', fromPager, 0, 0);
    for (let tries = 0; tries < 20; tries++) {
      if ((await this.front()) === window) return true;
      await new Promise((resolve) => setTimeout(resolve, 25));
    }
    return false;
  }

  async change(window: number, action: string): Promise<void> {
    const { desk } = this.facts;
    const sides = await Promise.all(
      ['_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT'].map((name) => desk.atom(name)),
    );
    if (action === 'window_close') await this.#tell(window, '_NET_CLOSE_WINDOW', 0, fromPager);
    if (action === 'window_minimize') await this.#tell(window, 'WM_CHANGE_STATE', iconic);
    if (action === 'window_maximize') await this.#tell(window, '_NET_WM_STATE', add, ...sides, fromPager);
    if (action === 'window_restore') {
      const isHidden = await this.#isHidden(window);
      if (isHidden) await this.bringToFront(window);
      else await this.#tell(window, '_NET_WM_STATE', remove, ...sides, fromPager);
    }
    await desk.settled();
  }

  async record(hwnd: number, foreground = false): Promise<WindowRecord> {
    const { facts } = this;
    const [title, pid, place, minimized] = await Promise.all([
      facts.titleOf(hwnd),
      facts.pidOf(hwnd),
      this.placeOf(hwnd).catch(() => undefined),
      this.#isHidden(hwnd),
    ]);
    return {
      hwnd,
      title,
      process: await programName(pid),
      pid,
      ...(place && { rect: [place.x, place.y, place.width, place.height] }),
      ...(minimized && { minimized }),
      ...(foreground && { foreground }),
      ...((await this.doorman.isOurs({ window: hwnd, pid, title })) && { app: true }),
    };
  }

  async #isHidden(window: number): Promise<boolean> {
    const [states, hidden] = await Promise.all([
      this.facts.numbers(window, '_NET_WM_STATE'),
      this.facts.desk.atom('_NET_WM_STATE_HIDDEN'),
    ]);
    return states.includes(hidden);
  }

  async #tell(window: number, message: string, ...values: number[]): Promise<void> {
    const { desk } = this.facts;
    desk.do(
      'SendClientMessage',
      desk.root,
      window,
      await desk.atom(message),
      32,
      [...values, 0, 0, 0, 0, 0].slice(0, 5),
      toRoot,
    );
  }
}
