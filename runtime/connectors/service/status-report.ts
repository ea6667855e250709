import type { Timers } from '../../../common/time/timers.ts';

const gatherMs = 200;

/** Writes the status file soon after a change, once for all that come together. */
export class StatusReport {
  #timer: unknown;

  constructor(
    private readonly timers: Timers,
    private readonly write: () => void,
  ) {}

  schedule(): void {
    this.#timer ??= this.timers.set(() => this.flush(), gatherMs);
  }

  /** Writes at once what still waits. */
  flush(): void {
    if (this.#timer === undefined) return;
    this.timers.clear(this.#timer);
    this.#timer = undefined;
    this.write();
  }
}
