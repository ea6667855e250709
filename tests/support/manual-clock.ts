import type { Clock } from '../../common/time/clock.ts';

/** A clock that moves only when the test moves it. Starts on Monday 2 March 2026, 09:00 UTC. */
export class ManualClock implements Clock {
  constructor(public time = Date.UTC(2026, 2, 2, 9)) {}

  now(): number {
    return this.time;
  }

  advance(ms: number): void {
    this.time += ms;
  }
}
