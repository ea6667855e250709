import type { PicturePoint } from '../../../../common/browser/live-input.ts';
import { clamp } from '../../../../common/clamp.ts';
import type { Point } from '../../../../common/pointer/timed-point.ts';
import { hundredths, wheelPixels } from './remote-input.ts';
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

const pinchThreshold = 16;

interface OneFinger extends Point {
  at: number;
  last: Point;
  moved: boolean;
  /** A tap came just before: a drag holds the button. */
  armed: boolean;
}

interface TwoFingers {
  at: number;
  first: Pair;
  last: Pair;
  kind?: 'pinch' | 'scroll';
}

/** The picture as a touchpad: a drag moves the cursor, a tap clicks there, two fingers scroll or zoom. */
export class PadHand implements TouchHand {
  #one?: OneFinger;
  #two?: TwoFingers;
  #isHeld = false;
  #lastTapAt = -Infinity;

  constructor(private readonly picture: TouchedPicture) {}

  start(fingers: Point[], at: number): void {
    const pair = pairOf(fingers);
    if (pair) {
      this.#release();
      const since = this.#one && !this.#one.moved ? this.#one.at : at;
      this.#two = this.#two ? { ...this.#two, last: pair } : { at: since, first: pair, last: pair };
    } else if (fingers[0] && !this.#two) {
      const armed = at - this.#lastTapAt <= doubleTapMs;
      this.#one = { ...fingers[0], at, last: fingers[0], moved: false, armed };
    }
  }

  move(fingers: Point[]): void {
    const pair = pairOf(fingers);
    if (this.#two && pair) this.#moveTwo(this.#two, pair);
    else if (!this.#two && this.#one && fingers[0]) this.#moveOne(this.#one, fingers[0]);
  }

  end(fingers: Point[], at: number): void {
    const pair = pairOf(fingers);
    if (this.#two && pair) this.#two.last = pair;
    if (fingers.length > 0) return;
    const [one, two] = [this.#one, this.#two];
    this.#one = undefined;
    this.#two = undefined;
    if (two) {
      if (!two.kind && at - two.at <= tapMs) this.#click('right', 1);
    } else if (one) {
      this.#release();
      const isTap = !one.moved && at - one.at <= tapMs;
      this.#lastTapAt = isTap && !one.armed ? at : -Infinity;
      if (isTap) this.#click('left', one.armed ? 2 : 1);
    }
  }

  cancel(): void {
    this.#release();
    this.#one = undefined;
    this.#two = undefined;
    this.#lastTapAt = -Infinity;
  }

  #moveTwo(two: TwoFingers, pair: Pair): void {
    const { first, last } = two;
    if (Math.abs(pair.distance - first.distance) > pinchThreshold) two.kind ??= 'pinch';
    else if (distanceOf(pair, first) > slop) two.kind ??= 'scroll';
    two.last = pair;
    if (two.kind === 'pinch') pinch(this.picture, last, pair);
    const point = two.kind === 'scroll' && this.#point();
    if (!point) return;
    const scale = this.picture.frameScale;
    const [deltaX, deltaY] = [wheelPixels((last.x - pair.x) * scale), wheelPixels((last.y - pair.y) * scale)];
    if (deltaX || deltaY) this.picture.send({ kind: 'wheel', ...point, deltaX, deltaY });
  }

  #moveOne(one: OneFinger, finger: Point): void {
    const { last } = one;
    one.last = finger;
    if (!one.moved) {
      // Browsers tell of a finger only once it is some way off: the cursor would jump by that.
      one.moved = distanceOf(finger, one) > slop;
      if (one.moved && one.armed) this.#hold();
      return;
    }
    const { frame, frameScale, cursor } = this.picture;
    const gain = 1 + 1.5 * clamp((distanceOf(finger, last) - 4) / 20, 0, 1);
    const moved = (from: number, by: number, size: number) =>
      size > 0 ? clamp(from + (by * gain * frameScale) / size, 0, 1) : from;
    this.picture.cursor = {
      x: moved(cursor.x, finger.x - last.x, frame.width),
      y: moved(cursor.y, finger.y - last.y, frame.height),
    };
    const point = this.#point();
    if (point) this.picture.send({ kind: 'mouse', type: 'move', ...point, buttons: this.#isHeld ? 1 : 0 });
    this.picture.showCursor();
  }

  #hold(): void {
    const point = this.#point();
    if (!point) return;
    this.#isHeld = true;
    this.picture.send({ kind: 'mouse', type: 'down', ...point, button: 'left', buttons: 1, clicks: 1 });
  }

  #release(): void {
    const point = this.#isHeld && this.#point();
    this.#isHeld = false;
    if (point) this.picture.send({ kind: 'mouse', type: 'up', ...point, button: 'left', buttons: 0, clicks: 1 });
  }

  #click(button: 'left' | 'right', clicks: number): void {
    const point = this.#point();
    if (point) pressMouse(this.picture, point, button, clicks);
  }

  #point(): PicturePoint | undefined {
    const { cursor, frame } = this.picture;
    const { width, height } = frame;
    if (width <= 0 || height <= 0) return undefined;
    return { x: hundredths(cursor.x * width), y: hundredths(cursor.y * height), width, height };
  }
}
