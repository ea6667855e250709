import type { TimedPoint } from './pointer-motion.ts';
import { planMotion, pressMs, settleMs } from './pointer-motion.ts';
import type { Point } from './tour-layout.ts';

export type SwitchName = 'tip' | 'frozen' | 'listen' | 'busy' | 'sent' | 'end' | 'handle' | 'out';

/** The film. Every list is in the order of time, in ms from its start. */
export interface TourScript {
  moves: { at: number; end: number; from: Point; steps: TimedPoint[] }[];
  presses: { at: number; end: number }[];
  rings: (Point & { at: number })[];
  captions: { at: number; text: string }[];
  chapters: { at: number; title: string }[];
  switches: Partial<Record<SwitchName, { at: number; on: boolean }[]>>;
  paint: { end: number; steps: (Point & { at: number })[] };
  /** The bubble follows the pointer from `at` to `end`, and then stays where it was dropped. */
  pull?: { at: number; end: number; dropped: Point };
  /** When the spoken words begin to appear. */
  reveal: number;
  duration: number;
}

/** Writes a film step by step, with one running clock and one pointer. */
export class ScriptWriter {
  readonly script: TourScript = {
    moves: [],
    presses: [],
    rings: [],
    captions: [],
    chapters: [],
    switches: {},
    paint: { end: 0, steps: [] },
    reveal: 0,
    duration: 0,
  };
  now = 0;

  constructor(public pointer: Point) {}

  wait(ms: number): void {
    this.now += ms;
  }

  /** Gives the steps at their times in the film. A small or far target takes longer. */
  move(to: Point, seed: number, { pace = 1.3, size = 28, drag = false } = {}): (Point & { at: number })[] {
    const { now: at, pointer: from } = this;
    const bits = Math.log2(Math.hypot(to.x - from.x, to.y - from.y) / size + 1);
    const ms = Math.round(pace * (drag ? Math.min(1400, 180 + 140 * bits) : 571 + 195 * bits));
    const steps = planMotion(from, to, ms, seed);
    this.script.moves.push({ at, end: at + ms, from, steps });
    this.wait(ms);
    this.pointer = to;
    return steps.map(({ t, x, y }) => ({ at: at + t, x, y }));
  }

  press(meanwhile: () => void): void {
    const at = this.now;
    meanwhile();
    this.script.presses.push({ at, end: this.now });
  }

  ripple(): void {
    this.script.rings.push({ at: this.now, ...this.pointer });
  }

  click(seed: number, onDown?: () => void): void {
    this.wait(settleMs(seed) + 60);
    this.press(() => {
      onDown?.();
      this.wait(Math.max(110, pressMs(seed)));
    });
    this.ripple();
  }

  set(name: SwitchName, on: boolean, delay = 0): void {
    (this.script.switches[name] ??= []).push({ at: this.now + delay, on });
  }

  caption(text: string, thenWait = 0): void {
    this.script.captions.push({ at: this.now, text });
    this.wait(thenWait);
  }

  chapter(title: string): void {
    this.script.chapters.push({ at: this.now, title });
  }
}
