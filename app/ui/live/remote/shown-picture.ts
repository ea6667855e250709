import { signal } from '@preact/signals';
import { createRef } from 'preact';
import type { LiveInput, PicturePoint } from '../../../../common/browser/live-input.ts';
import type { Point } from '../../../../common/pointer/timed-point.ts';
import type { LiveFrame } from '../../../../common/records/live-view.ts';
import { type Box, fitRect, framePoint } from './remote-input.ts';
import type { TouchedPicture } from './touch-hand.ts';
import { keepInView, pan, screenPoint, snap, unzoomed, type ZoomLayout, zoomAt, zoomToScale } from './zoom-view.ts';

/** The picture as it stands on screen. Points lie in its box, the surface. */
export class ShownPicture implements TouchedPicture {
  readonly surface = createRef<HTMLDivElement>();
  readonly image = createRef<HTMLImageElement>();
  readonly #zoom = signal(unzoomed);
  readonly #cursor = signal<Point>({ x: 0.5, y: 0.5 });
  /** Changes with the size of what is on screen. */
  readonly #measured = signal({});

  constructor(
    public frame: LiveFrame,
    readonly send: (input: LiveInput) => void,
  ) {}

  get zoom() {
    return this.#zoom.value;
  }

  get cursor(): Point {
    return this.#cursor.value;
  }

  set cursor(at: Point) {
    this.#cursor.value = at;
  }

  /** Where the cursor is drawn. */
  get cursorPlace(): Point | undefined {
    const layout = this.#layout();
    return layout && screenPoint(this.cursor, this.frame, this.zoom, layout);
  }

  get frameScale(): number {
    const shown = this.#shownBox();
    const width = shown && fitRect(shown, this.frame).width;
    return width && this.frame.width > 0 ? this.frame.width / width : 1;
  }

  pointOf({ clientX, clientY }: { clientX: number; clientY: number }): Point {
    const surface = this.surface.current;
    const { left, top } = surface?.getBoundingClientRect() ?? { left: 0, top: 0 };
    return { x: clientX - left - (surface?.clientLeft ?? 0), y: clientY - top - (surface?.clientTop ?? 0) };
  }

  frameAt(point: Point): PicturePoint | undefined {
    const shown = this.#shownBox();
    return shown && framePoint(point, shown, this.frame);
  }

  pan(by: Point): Point {
    const layout = this.#layout();
    if (!layout) return by;
    const { view, rest } = pan(this.zoom, by, layout);
    this.#zoom.value = view;
    return rest;
  }

  zoomAt(point: Point, factor: number): void {
    const layout = this.#layout();
    if (layout) this.#zoom.value = zoomAt(this.zoom, point, factor, layout);
  }

  zoomTo(scale: number): void {
    if (Math.abs(scale - this.#zoom.peek().s) < 0.01) return;
    const layout = this.#layout();
    this.#zoom.value = layout ? zoomToScale(scale, layout) : unzoomed;
  }

  showCursor(): void {
    const layout = this.#layout();
    const at = this.cursorPlace;
    if (layout && at) this.#zoom.value = keepInView(this.zoom, at, layout);
  }

  /** Gives the scale that is left. */
  snap(): number {
    this.#zoom.value = snap(this.zoom);
    return this.zoom.s;
  }

  followSize(): () => void {
    const observer = new ResizeObserver(() => {
      this.#measured.value = {};
      this.pan({ x: 0, y: 0 });
    });
    for (const { current } of [this.surface, this.image]) if (current) observer.observe(current);
    return () => observer.disconnect();
  }

  #layout(): ZoomLayout | undefined {
    void this.#measured.value;
    const { current: surface } = this.surface;
    const { current: image } = this.image;
    if (!surface || !image || image.offsetWidth === 0) return undefined;
    return {
      box: { width: surface.clientWidth, height: surface.clientHeight },
      picture: { left: image.offsetLeft, top: image.offsetTop, width: image.offsetWidth, height: image.offsetHeight },
    };
  }

  #shownBox(): Box | undefined {
    const picture = this.#layout()?.picture;
    const { s, x, y } = this.zoom;
    return (
      picture && {
        left: picture.left + x,
        top: picture.top + y,
        width: picture.width * s,
        height: picture.height * s,
      }
    );
  }
}
