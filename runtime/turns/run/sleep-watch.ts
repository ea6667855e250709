import { minuteMs, secondMs } from '../../../common/time/durations.ts';

const lookMs = 5 * secondMs;
const asleepMs = 15 * secondMs;
/** A PC that wakes is without a network for a moment. */
const networkBackMs = minuteMs;

/**
 * Knows whether sleep can have cut a connection. A server without a window hears of no sleep, so it is seen by the time
 * that went by while no timer ran: that of the PC itself, whatever clock the company goes by.
 */
export class SleepWatch {
  #wokeAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly onWake: () => void) {}

  /** Watches from now on; at the end, says whether the PC slept meanwhile, or just before. */
  begin(): () => boolean {
    const from = Date.now();
    let seenAt = from;
    const look = () => {
      const now = Date.now();
      const hasSlept = now - seenAt > asleepMs;
      seenAt = now;
      if (!hasSlept) return;
      this.#wokeAt = now;
      this.onWake();
    };
    const timer = setInterval(look, lookMs).unref();
    return () => {
      clearInterval(timer);
      look();
      return this.#wokeAt > from - networkBackMs;
    };
  }
}
