import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { WindowTarget } from '../../common/desktop/desktop-bridge.ts';
import { errorText } from '../../common/errors.ts';
import { asObject } from '../../common/json.ts';
import { readJsonFile } from '../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../machine/files/write-file-atomic.ts';
import type { Screen, Screens, Shortcuts } from '../platform/services.ts';
import type { FloatingWindow, Rectangle, Shell } from '../platform/shell.ts';
import type { RuntimeClient } from '../runtime/runtime-client.ts';
import { FloatRequests, floatAddress } from './float-requests.ts';
import { BubbleWork } from './model/bubble-work.ts';
import { FloatBar, type FloatFrame, type FloatPlace, type Shot } from './model/float-bar.ts';
import type { Look, Point } from './model/looks.ts';

const shortcut = 'Control+Alt+N';
/** Until the desktop has drawn what lay below. */
const goneMs = 60;

interface FloatStart {
  openFloating: NonNullable<Shell['openFloating']>;
  screens: Screens;
  shortcuts: Shortcuts | undefined;
  rpc: Pick<RuntimeClient, 'call'>;
  dataDir: string;
  /** The page's script. */
  script(): string;
  /** Of the screen at this place. */
  shot(at: Point): Promise<Shot>;
  open(target: WindowTarget): void;
  endCall(conversationId: string): void;
  shownChanged(shown: boolean): void;
  /** Its window has ended by itself. */
  onGone(): void;
  log(line: string): void;
}

/** Opens the bubble's window, and has it filled and moved. */
export async function startFloatBar(start: FloatStart): Promise<{ bar: FloatBar; close(): void }> {
  const { dataDir, screens, shortcuts, log } = start;
  const file = join(dataDir, 'float-bar.json');
  const all = await screens.list();
  const primary = all.find((one) => one.primary) ?? all[0];
  if (!primary) throw new Error('There is no screen here.');

  let bar: FloatBar | undefined;
  const requests = new FloatRequests(start.script, () => bar);
  const window = await start.openFloating({
    title: 'To-do',
    address: floatAddress,
    serve: requests.serve,
    records: true,
  });
  window.onGone(start.onGone);
  const frame = new Frame(window, all, screens, () => bar?.view());
  const made = new FloatBar({
    ...start,
    shot: (at) => frame.aside(() => start.shot(at)),
    frame,
    work: new BubbleWork(start.rpc),
    recording: (take) => requests.recording(take),
    kept: readPlace(readJsonFile(file)),
    keep: (place) => writeFileAtomic(file, JSON.stringify(place)),
    primaryArea: primary.workArea,
  });
  bar = made;
  const toggle = () => void made.toggle().catch((error) => log(`float bar not opened: ${errorText(error)}`));
  const hasKeys = (await shortcuts?.register(shortcut, toggle)) === true;
  return {
    bar: made,
    close() {
      if (hasKeys) shortcuts?.release(shortcut);
      made.dispose();
      window.destroy();
    },
  };
}

/** A place that nobody can have meant counts as none. */
function readPlace(value: unknown): FloatPlace | undefined {
  const { x, y, look, hidden } = asObject(value);
  if (typeof x !== 'number' || typeof y !== 'number' || !Number.isFinite(x + y)) return undefined;
  return { x, y, look: look === 'tab' ? 'tab' : 'dot', ...(hidden === true && { hidden }) };
}

class Frame implements FloatFrame {
  /** Whether it was shown with the focus; nothing while it is hidden. */
  #shown?: boolean;

  constructor(
    private readonly window: FloatingWindow,
    private all: Screen[],
    private readonly screens: Screens,
    private readonly view: () => unknown,
  ) {}

  get bounds(): Rectangle {
    return this.window.bounds;
  }

  setBounds(place: Rectangle, look: Look): void {
    this.window.place(place, look !== 'panel');
  }

  workArea(point: Point): Rectangle {
    // For the next time: a screen may have come or gone.
    this.screens.list().then(
      (all) => (this.all = all.length > 0 ? all : this.all),
      () => {},
    );
    const distance = ({ area }: Screen) => {
      const beside = (at: number, from: number, length: number) => Math.max(from - at, 0, at - (from + length));
      return Math.hypot(beside(point.x, area.x, area.width), beside(point.y, area.y, area.height));
    };
    const nearest = this.all.reduce((best, one) => (distance(one) < distance(best) ? one : best));
    return nearest.workArea;
  }

  cursor(): Promise<Point> {
    return this.window.cursor();
  }

  show(look: Look, focus: boolean): void {
    this.#shown = focus && look === 'panel';
    this.window.show(this.#shown);
    this.redraw();
  }

  hide(): void {
    this.#shown = undefined;
    this.window.hide();
  }

  /** Out of sight while a picture of the screen is made. */
  async aside<Value>(work: () => Promise<Value>): Promise<Value> {
    if (this.#shown === undefined) return work();
    this.window.hide();
    await delay(goneMs);
    try {
      return await work();
    } finally {
      if (this.#shown !== undefined) this.window.show(this.#shown);
    }
  }

  redraw(): void {
    const view = this.view();
    if (view) void this.window.run(`globalThis.render?.(${JSON.stringify(view)})`).catch(() => {});
  }

  menu(entries: Parameters<FloatingWindow['menu']>[0]): void {
    this.window.menu(entries);
  }
}
