import { errorText } from '../../common/errors.ts';
import type { RuntimeEvents } from '../../common/events.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import { leanPath } from '../../common/pointer/lean-path.ts';
import { agentPointerColour } from '../../common/pointer/pointer-colour.ts';
import { surfaceName } from '../../common/pointer/surface.ts';
import type { PointerPoint } from '../../common/records/pointer.ts';
import { SerialQueue } from '../../common/serial-queue.ts';
import { minuteMs, secondMs } from '../../common/time/durations.ts';
import { type Timers, unrefTimers } from '../../common/time/timers.ts';
import { nearestScreen } from '../platform/nearest-screen.ts';
import type { Screen, Screens } from '../platform/services.ts';
import type { OverlayWindow, Shell } from '../platform/shell.ts';
import type { RuntimeClient } from '../runtime/runtime-client.ts';
import { type CursorPage, type CursorStep, cursorPageAddress } from './cursor-page.ts';

const surface = surfaceName('screen', 'local');
const shownMs = 5 * secondMs;
const keptMs = 5 * minuteMs;
const mostAgents = 100;
const mostWaiting = 8;

interface Options {
  rpc: Pick<RuntimeClient, 'on' | 'subscribe'>;
  /** Missing where no window lets all clicks through and stays out of pictures of the screen. */
  openOverlay: Shell['openOverlay'];
  screens: Pick<Screens, 'list'> | undefined;
  log(line: string): void;
  timers?: Timers;
}

/** Shows the person where agents point on this PC's real screens. */
export class ScreenCursors {
  readonly #timers: Timers;
  readonly #overlays = new Map<number, { overlay: CursorOverlay; place: string }>();
  /** By agent, what was drawn last. */
  readonly #drawn = new Map<string, { at: number; screen: number }>();
  readonly #queue = new SerialQueue();
  #stops: (() => void)[] = [];
  #isStarted = false;
  #timer: unknown;

  constructor(private readonly options: Options) {
    this.#timers = options.timers ?? unrefTimers;
  }

  /** Once is enough: the client renews its subscriptions when the runtime starts anew. */
  async start(): Promise<void> {
    const { rpc, openOverlay, screens } = this.options;
    if (this.#isStarted || !openOverlay || !screens) return;
    this.#isStarted = true;
    this.#stops.push(rpc.on('pointers.changed', (changed) => this.#hear(changed)));
    const stop = await rpc.subscribe('system');
    if (this.#isStarted) this.#stops.push(stop);
    else stop();
  }

  dispose(): void {
    this.#isStarted = false;
    for (const stop of this.#stops) stop();
    this.#stops = [];
    this.#timers.clear(this.#timer);
    this.#closeAll();
  }

  #hear({ surface: where, points }: RuntimeEvents['pointers.changed']): void {
    if (where !== surface) return;
    for (const point of points) if (point.actor.kind === 'agent') void this.#queue.run(() => this.#draw(point));
  }

  async #draw(point: PointerPoint): Promise<void> {
    const { actor, at, action } = point;
    const { id, name } = actor;
    const before = this.#drawn.get(id);
    if (before && at <= before.at) return;
    const path = point.path && point.path.length > 1 ? point.path : [{ x: point.x, y: point.y, t: 0 }];
    const screen = nearestScreen((await this.options.screens?.list().catch(() => [])) ?? [], path.at(-1) ?? point);
    if (!screen || !this.#isStarted) return;

    if (before && before.screen !== screen.id) this.#overlays.get(before.screen)?.overlay.run('gone', id);
    const steps = stepsOn(screen, path);
    this.#overlayOn(screen)?.run('drawAt', at, id, name, agentPointerColour(id), steps, action === 'click');
    this.#drawn.delete(id);
    this.#drawn.set(id, { at, screen: screen.id });
    keepNewest(this.#drawn, mostAgents);
    this.#later((steps.at(-1)?.t ?? 0) + shownMs, () => {
      for (const { overlay } of this.#overlays.values()) overlay.hide();
      this.#later(keptMs, () => this.#closeAll());
    });
  }

  #overlayOn({ id, area, scale }: Screen): CursorOverlay | undefined {
    const { openOverlay, log } = this.options;
    const place = JSON.stringify([area, scale]);
    const known = this.#overlays.get(id);
    if (known?.place === place || !openOverlay) return known?.overlay;
    known?.overlay.close();
    const overlay = new CursorOverlay(openOverlay, { area, scale }, log);
    this.#overlays.set(id, { overlay, place });
    return overlay;
  }

  #closeAll(): void {
    for (const { overlay } of this.#overlays.values()) overlay.close();
    this.#overlays.clear();
  }

  #later(ms: number, run: () => void): void {
    this.#timers.clear(this.#timer);
    this.#timer = this.#timers.set(run, ms);
  }
}

/** In the pixels of the page that covers the screen. */
function stepsOn({ area, scale }: Screen, path: readonly { x: number; y: number; t: number }[]): CursorStep[] {
  const tenth = (value: number) => Math.round(value * 10) / 10;
  const steps = path.map(({ x, y, t }) => ({
    x: tenth((x - area.x) / scale),
    y: tenth((y - area.y) / scale),
    t: Math.max(0, Math.round(t)),
  }));
  return leanPath(steps);
}

type OpenOverlay = NonNullable<Shell['openOverlay']>;

/** Agents' pointers over one screen. */
class CursorOverlay {
  #window?: OverlayWindow;
  /** What its page is to do once it is there. */
  #waiting: string[] = [];
  #isShown = true;
  #isClosed = false;

  constructor(
    open: OpenOverlay,
    place: Pick<Parameters<OpenOverlay>[0], 'area' | 'scale'>,
    log: (line: string) => void,
  ) {
    open({ ...place, address: cursorPageAddress() }).then(
      (window) => this.#begin(window),
      (error) => log(`screen cursor page not loaded: ${errorText(error) || 'error'}`),
    );
  }

  run<Name extends keyof CursorPage>(name: Name, ...given: Parameters<CursorPage[Name]>): void {
    const script = `${name}(${given.map((one) => JSON.stringify(one)).join()})`;
    if (!this.#isShown) this.#window?.show();
    this.#isShown = true;
    if (this.#window) this.#window.run(script).catch(() => {});
    else this.#waiting = [...this.#waiting, script].slice(-mostWaiting);
  }

  hide(): void {
    this.#isShown = false;
    this.#window?.hide();
  }

  close(): void {
    this.#isClosed = true;
    this.#window?.destroy();
  }

  #begin(window: OverlayWindow): void {
    if (this.#isClosed) {
      window.destroy();
      return;
    }
    this.#window = window;
    if (this.#isShown) window.show();
    for (const script of this.#waiting) window.run(script).catch(() => {});
    this.#waiting = [];
  }
}
