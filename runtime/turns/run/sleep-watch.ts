import os from 'node:os';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';

const lookMs = 5 * secondMs;
const asleepMs = 15 * secondMs;
/** A PC that wakes is without a network for a moment. */
const networkBackMs = minuteMs;

/**
 * Knows whether sleep can have cut a connection. A server without a window hears of no sleep, so it is seen by the time
 * that went by while no timer ran. It is measured from the PC's start, which no change of its clock moves.
 */
export class SleepWatch {
  #wokeAt = Number.NEGATIVE_INFINITY;
  #seenAt = 0;
  #watching = 0;
  #timer?: NodeJS.Timeout;

  constructor(private readonly onWake: () => void) {}

  /** Watches from now on; at the end, says whether the PC slept meanwhile, or just before. */
  begin(): () => boolean {
    const from = sinceStartMs();
    if (this.#watching++ === 0) {
      this.#seenAt = from;
      this.#timer = setInterval(() => this.look(), lookMs).unref();
    }
    return () => {
      this.look();
      if (--this.#watching === 0) clearInterval(this.#timer);
      return this.#wokeAt > from - networkBackMs;
    };
  }

  /** Called before a turn does anything, for what runs first after a sleep may be no timer. */
  look(): void {
    if (this.#watching === 0) return;
    const now = sinceStartMs();
    const hasSlept = now - this.#seenAt > asleepMs;
    this.#seenAt = now;
    if (!hasSlept) return;
    this.#wokeAt = now;
    this.onWake();
  }
}

/** Unlike `performance.now()`, this goes on while the PC sleeps. */
function sinceStartMs(): number {
  return os.uptime() * secondMs;
}
