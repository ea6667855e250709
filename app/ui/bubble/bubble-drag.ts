export interface Point {
  x: number;
  y: number;
}

export type BubbleMessage = { t: 'bubble.pull' | 'bubble.move' | 'bubble.park' | 'bubble.drop' } & Point;

const pullPx = 8;
/** So near to its home, the bubble goes back there. */
export const parkRadius = 22;

export function distance(one: Point, other: Point): number {
  return Math.hypot(one.x - other.x, one.y - other.y);
}

/** One gesture on the phone's handle. Each step gives what its app is to be told, if anything. */
export class BubbleDrag {
  #last: Point;
  #pulled = false;
  #wasHome = false;

  constructor(
    private readonly start: Point,
    private readonly home: () => Point | undefined,
  ) {
    this.#last = start;
  }

  get pulled(): boolean {
    return this.#pulled;
  }

  move(to: Point): BubbleMessage | undefined {
    this.#last = to;
    if (!this.#pulled) {
      this.#pulled = distance(this.start, to) > pullPx;
      return this.#pulled ? { t: 'bubble.pull', ...to } : undefined;
    }
    const home = this.#homeNear(to);
    this.#wasHome = home !== undefined;
    return { t: 'bubble.move', ...(home ?? to) };
  }

  up(at: Point): BubbleMessage | undefined {
    if (!this.#pulled) return undefined;
    const home = this.#wasHome ? this.home() : this.#homeNear(at);
    return home ? { t: 'bubble.park', ...home } : { t: 'bubble.drop', ...at };
  }

  cancel(): BubbleMessage | undefined {
    return this.#pulled ? { t: 'bubble.drop', ...this.#last } : undefined;
  }

  #homeNear(point: Point): Point | undefined {
    const home = this.home();
    return home && distance(home, point) <= parkRadius ? home : undefined;
  }
}
