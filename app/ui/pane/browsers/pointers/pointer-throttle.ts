import type { Point } from '../../../../../common/pointer/timed-point.ts';

const gapMs = 125;

/** Sends the newest of many moves, one at a time. */
export class PointerThrottle {
  #sentAt = -Infinity;
  #waiting: Point | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly send: (point: Point) => void) {}

  move(point: Point): void {
    this.#waiting = point;
    const left = this.#sentAt + gapMs - performance.now();
    if (left <= 0) this.#flush();
    else this.#timer ??= setTimeout(() => this.#flush(), left);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#waiting = undefined;
  }

  #flush(): void {
    const point = this.#waiting;
    this.stop();
    if (!point) return;
    this.#sentAt = performance.now();
    this.send(point);
  }
}
