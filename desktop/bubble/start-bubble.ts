import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import type { WindowTarget } from '../../common/desktop/desktop-api.ts';
import { errorText } from '../../common/errors.ts';
import { asObject } from '../../common/json.ts';
import { readJsonFile } from '../../machine/files/read-json-file.ts';
import { writeFileAtomic } from '../../machine/files/write-file-atomic.ts';
import { nearestScreen } from '../platform/nearest-screen.ts';
import type { Screen, Screens, Shortcuts } from '../platform/services.ts';
import type { FloatingWindow, Rectangle, Shell } from '../platform/shell.ts';
import type { RuntimeClient } from '../runtime/runtime-client.ts';
import { BubbleRequests, bubbleAddress } from './bubble-requests.ts';
import { HeldFolder } from './held-folder.ts';
import { Bubble, type BubbleFrame, type BubblePlace, type Shot } from './model/bubble.ts';
import { BubbleWork } from './model/bubble-work.ts';
import { type Look, type Point, panelRadius } from './model/shapes-and-places.ts';

const shortcut = 'Control+Alt+N';
/** Until the desktop has drawn what lay below. */
const goneMs = 60;

interface BubbleStart {
  openFloating: NonNullable<Shell['openFloating']>;
  screens: Screens;
  shortcuts: Shortcuts | undefined;
  rpc: Pick<RuntimeClient, 'call' | 'on' | 'subscribe'>;
  company(): string | undefined;
  dataDir: string;
  /** The page's script. */
  script(): string;
  /** Of the screen at this pixel, as it is when this resolves. */
  shot(at: Point): Promise<() => Promise<Shot>>;
  appInFront: boolean;
  open(target: WindowTarget): void;
  endCall(conversationId: string): void;
  shownChanged(shown: boolean): void;
  /** Its window has ended by itself. */
  onGone(): void;
  log(line: string): void;
}

/** Opens the bubble's window, and has it filled and moved. */
export async function startBubble(start: BubbleStart): Promise<{ bar: Bubble; close(): void }> {
  const { dataDir, screens, shortcuts, log } = start;
  const file = join(dataDir, 'float-bar.json');
  const all = await screens.list();
  const primary = all.find((one) => one.primary) ?? all[0];
  if (!primary) throw new Error('There is no screen here.');

  let bar: Bubble | undefined;
  const requests = new BubbleRequests(start.script, () => bar);
  const window = await start.openFloating({
    title: 'To-do',
    address: bubbleAddress,
    serve: requests.serve,
    records: true,
    scale: primary.scale,
  });
  window.onGone(start.onGone);
  const frame = new Frame(window, all, screens, primary.scale, () => bar);
  const made = new Bubble({
    ...start,
    shot: (at) => frame.shot(at, start.shot),
    frame,
    work: new BubbleWork(start.rpc),
    recording: (take) => requests.recording(take),
    isRecording: () => requests.isRecording,
    kept: readPlace(readJsonFile(file)),
    keep: (place) => writeFileAtomic(file, JSON.stringify(place)),
    held: new HeldFolder(join(dataDir, 'float-held')),
    primaryArea: scaled(primary.workArea, 1 / primary.scale),
  });
  bar = made;
  const toggle = () => void made.toggle().catch((error) => log(`bubble not opened: ${errorText(error)}`));
  const register = async () => (await shortcuts?.register(shortcut, toggle)) === true;
  // The bubble is worth having without its keys, which not every keyboard has.
  made.hasKeys = await register().catch((error) => {
    log(`bubble has no keys: ${errorText(error)}`);
    return false;
  });
  frame.redraw();
  return {
    bar: made,
    close() {
      if (made.hasKeys) shortcuts?.release(shortcut);
      made.dispose();
      window.destroy();
    },
  };
}

/** A place that nobody can have meant counts as none. */
function readPlace(value: unknown): BubblePlace | undefined {
  const { x, y, look, area, hidden, toldOfShot, draft } = asObject(value);
  const { text, clientId } = asObject(draft);
  if (typeof x !== 'number' || typeof y !== 'number' || !Number.isFinite(x + y)) return undefined;
  const isWritten = typeof text === 'string' && typeof clientId === 'string';
  const place = { x, y, look: look === 'tab' ? ('tab' as const) : ('dot' as const) };
  return {
    ...place,
    ...(isRectangle(area) && { area }),
    ...(hidden === true && { hidden }),
    ...(toldOfShot === true && { toldOfShot }),
    ...(isWritten && { draft: { text, clientId } }),
  };
}

function isRectangle(value: unknown): value is Rectangle {
  const { x, y, width, height } = asObject(value);
  return [x, y, width, height].every(Number.isFinite);
}

/** The bubble's window. The bubble reckons in the pixels of its page, of which a fine screen has several in one. */
class Frame implements BubbleFrame {
  #isShown = false;
  #shots = 0;

  constructor(
    private readonly window: FloatingWindow,
    private all: Screen[],
    private readonly screens: Screens,
    private readonly scale: number,
    private readonly bar: () => Bubble | undefined,
  ) {}

  get bounds(): Rectangle {
    return scaled(this.window.bounds, 1 / this.scale);
  }

  setBounds(place: Rectangle, look: Look): void {
    this.window.place(scaled(place, this.scale), look === 'panel' ? panelRadius * this.scale : Infinity);
  }

  workArea(point: Point): Rectangle {
    // A screen may have come or gone.
    this.screens.list().then(
      (all) => {
        if (all.length === 0 || isDeepStrictEqual(all, this.all)) return;
        this.all = all;
        this.bar()?.screensChanged();
      },
      () => {},
    );
    const at = { x: point.x * this.scale, y: point.y * this.scale };
    return scaled(nearestScreen(this.all, at)?.workArea ?? this.window.bounds, 1 / this.scale);
  }

  async cursor(): Promise<Point> {
    const { x, y } = await this.window.cursor();
    return { x: x / this.scale, y: y / this.scale };
  }

  show(look: Look, focus: boolean): void {
    this.#isShown = true;
    this.window.show(focus && look === 'panel');
    this.redraw();
  }

  hide(): void {
    this.#isShown = false;
    this.window.hide();
    this.redraw();
  }

  /** The bubble is in no picture of the screen. */
  async shot({ x, y }: Point, take: BubbleStart['shot']): Promise<Shot> {
    const finish = await this.#aside(() => take({ x: x * this.scale, y: y * this.scale }));
    return finish();
  }

  redraw(): void {
    const view = this.bar()?.view();
    if (view) void this.window.run(`globalThis.render?.(${JSON.stringify(view)})`).catch(() => {});
  }

  menu(entries: Parameters<FloatingWindow['menu']>[0]): void {
    this.window.menu(entries);
  }

  async #aside<Value>(work: () => Promise<Value>): Promise<Value> {
    const wasShown = this.#isShown;
    this.#shots++;
    this.window.setClear(true);
    try {
      if (wasShown) await delay(goneMs);
      return await work();
    } finally {
      if (--this.#shots === 0) this.window.setClear(false);
    }
  }
}

function scaled({ x, y, width, height }: Rectangle, by: number): Rectangle {
  const pixels = (length: number) => Math.round(length * by);
  return { x: pixels(x), y: pixels(y), width: pixels(width), height: pixels(height) };
}
