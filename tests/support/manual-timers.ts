import type { Timers } from '../../common/time/timers.ts';
import type { ManualClock } from './manual-clock.ts';

interface Pending {
  callback(): void;
  leftMs: number;
}

/** Timers count time awake, as real ones do: moving the clock alone is a sleep or a clock that was set. */
export class ManualTimers implements Timers {
  readonly pending = new Set<Pending>();

  constructor(private readonly clock: ManualClock) {}

  set(callback: () => void, ms: number): Pending {
    const timer = { callback, leftMs: ms };
    this.pending.add(timer);
    return timer;
  }

  clear(timer: unknown): void {
    this.pending.delete(timer as Pending);
  }

  /** Moves the clock and fires each timer at its time; promises settle before, between and after. */
  async pass(ms: number): Promise<void> {
    for (let left = ms; ; ) {
      await new Promise(setImmediate);
      const [next] = [...this.pending].sort((a, b) => a.leftMs - b.leftMs);
      const step = Math.min(left, next?.leftMs ?? left);
      this.clock.advance(step);
      for (const timer of this.pending) timer.leftMs -= step;
      left -= step;
      if (next?.leftMs !== 0) return;
      this.pending.delete(next);
      next.callback();
    }
  }
}
