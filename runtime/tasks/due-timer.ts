import { type Timers, timerDelay } from '../../common/time/timers.ts';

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
