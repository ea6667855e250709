import type { Point } from '../../../../common/pointer/timed-point.ts';
import { wheelPixels } from './remote-input.ts';
import {
  distanceOf,
  doubleTapMs,
  type Pair,
  pairOf,
  pinch,
  pressMouse,
  slop,
  type TouchedPicture,
  type TouchHand,
  tapMs,
} from './touch-hand.ts';

const doubleTapDistance = 24;

interface Tap extends Point {
  at: number;
}

/** A tap clicks where it is, a drag scrolls, and two fingers zoom. */
export class TapHand implements TouchHand {
  #from?: Tap;
  #last: Point = { x: 0, y: 0 };
  #drags = false;
  #hadMore = false;
  #pair?: Pair;
  #lastTap?: Tap;

  constructor(private readonly picture: TouchedPicture) {}

  start(fingers: Point[], at: number): void {
    this.#pair = pairOf(fingers);
    this.#hadMore = this.#pair !== undefined;
    if (fingers[0] && !this.#pair) this.#begin(fingers[0], at);
  }

  move(fingers: Point[]): void {
    const [finger] = fingers;
    const pair = pairOf(fingers);
    if (pair) {
      if (this.#pair) pinch(this.picture, this.#pair, pair);
      this.#pair = pair;
    } else if (finger && this.#from) {
      this.#drags ||= distanceOf(finger, this.#from) > slop;
      if (this.#drags) this.#drag(finger, this.#from);
    }
  }

  end(fingers: Point[], at: number): void {
    this.#pair = pairOf(fingers);
    const from = this.#from;
    this.#from = undefined;
    // The finger that stays drags on from where it is.
    if (fingers[0]) this.#begin(fingers[0], at);
    else if (from && !this.#hadMore && !this.#drags && at - from.at <= tapMs) this.#tap(from, at);
  }

  cancel(): void {
    this.#from = undefined;
    this.#pair = undefined;
  }

  #begin(finger: Point, at: number): void {
    this.#from = { ...finger, at };
    this.#last = finger;
    this.#drags = false;
  }

  #drag(finger: Point, from: Point): void {
    const rest = this.picture.pan({ x: finger.x - this.#last.x, y: finger.y - this.#last.y });
    this.#last = finger;
    const point = this.picture.frameAt(from);
    const scale = this.picture.frameScale;
    const [deltaX, deltaY] = [wheelPixels(-rest.x * scale), wheelPixels(-rest.y * scale)];
    if (point && (deltaX || deltaY)) this.picture.send({ kind: 'wheel', ...point, deltaX, deltaY });
  }

  #tap(from: Tap, at: number): void {
    const point = this.picture.frameAt(from);
    if (!point) return;
    const last = this.#lastTap;
    const isSecond =
      last !== undefined && from.at - last.at <= doubleTapMs && distanceOf(from, last) <= doubleTapDistance;
    this.#lastTap = isSecond ? undefined : { ...from, at };
    pressMouse(this.picture, point, 'left', isSecond ? 2 : 1);
  }
}
