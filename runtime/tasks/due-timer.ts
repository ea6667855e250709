import { clamp } from '../../common/clamp.ts';
import { minuteMs } from '../../common/time/durations.ts';
import type { Timers } from '../../common/time/timers.ts';

/** Timers count time awake, and a headless runtime hears of no sleep or changed clock: it has to look now and then. */
const maxDelayMs = minuteMs;

export function timerDelay(at: number, now: number): number {
  return clamp(at - now, 0, maxDelayMs);
}

/** One timer to the next due time. For a far time it fires early, so `fire` looks what is due and arms again. */
export class DueTimer {
  #pending?: { at: number; handle: unknown };

  constructor(
    private readonly timers: Timers,
    private readonly now: () => number,
    private readonly fire: () => void,
  ) {}

  /** The time already armed changes nothing; after sleep, when the running timer is behind the clock, `stop` first. */
  arm(at: number | undefined): void {
    if (at === this.#pending?.at) return;
    this.stop();
    if (at === undefined) return;
    const ranOut = () => {
      this.#pending = undefined;
      this.fire();
    };
    this.#pending = { at, handle: this.timers.set(ranOut, timerDelay(at, this.now())) };
  }

  stop(): void {
    if (this.#pending) this.timers.clear(this.#pending.handle);
    this.#pending = undefined;
  }
}
