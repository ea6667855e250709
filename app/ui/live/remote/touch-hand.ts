import type { LiveInput, PicturePoint } from '../../../../common/browser/live-input.ts';
import type { Point } from '../../../../common/pointer/timed-point.ts';
import type { Size } from './remote-input.ts';

export const tapMs = 250;
export const doubleTapMs = 300;
export const slop = 8;

/** The picture under the fingers. Their points lie in the box around it. */
export interface TouchedPicture {
  readonly frame: Size;
  /** Pixels of the frame for one of the screen. */
  readonly frameScale: number;
  /** In fractions of the frame. */
  cursor: Point;
  frameAt(point: Point): PicturePoint | undefined;
  /** Moves the zoomed picture, and gives the part of the move that its edge did not allow. */
  pan(by: Point): Point;
  zoomAt(point: Point, factor: number): void;
  /** Moves the zoomed picture until the cursor is in sight. */
  showCursor(): void;
  send(input: LiveInput): void;
}

/** What the fingers on a picture mean. Times are in milliseconds. */
export interface TouchHand {
  start(fingers: Point[], at: number): void;
  move(fingers: Point[]): void;
  /** With the fingers that remain. */
  end(fingers: Point[], at: number): void;
  cancel(): void;
}

/** The middle of two fingers. */
export interface Pair extends Point {
  distance: number;
}

export function pairOf([one, other]: Point[]): Pair | undefined {
  if (!one || !other) return undefined;
  return { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2, distance: distanceOf(one, other) };
}

export function distanceOf(one: Point, other: Point): number {
  return Math.hypot(one.x - other.x, one.y - other.y);
}

export function pinch(picture: TouchedPicture, before: Pair, now: Pair): void {
  picture.pan({ x: now.x - before.x, y: now.y - before.y });
  picture.zoomAt(now, before.distance < 1 || now.distance < 1 ? 1 : now.distance / before.distance);
}

export function pressMouse(
  { send }: Pick<TouchedPicture, 'send'>,
  point: PicturePoint,
  button: 'left' | 'right',
  clicks: number,
): void {
  send({ kind: 'mouse', type: 'down', ...point, button, buttons: button === 'left' ? 1 : 2, clicks });
  send({ kind: 'mouse', type: 'up', ...point, button, buttons: 0, clicks });
}
