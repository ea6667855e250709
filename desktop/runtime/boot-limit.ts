import type { Timers } from '../../common/time/timers.ts';

/** Ends a start that takes too long. While the start waits for a person, its time stands still, and then begins anew. */
export class BootLimit {
  #timer?: unknown;
  #holds = 0;
  #ended = false;

  constructor(
    private readonly timers: Timers,
    private ms: number,
    private missed: () => void,
  ) {
    this.#run();
  }

  replace(ms: number, missed: () => void): void {
    this.ms = ms;
    this.missed = missed;
    this.#run();
  }

  /** Gives the release, which is called once. */
  hold(): () => void {
    this.#holds++;
    this.#run();
    return () => {
      this.#holds--;
      this.#run();
    };
  }

  end(): void {
    this.#ended = true;
    this.#run();
  }

  #run(): void {
    this.timers.clear(this.#timer);
    if (!this.#ended && this.#holds === 0) this.#timer = this.timers.set(this.missed, this.ms);
  }
}
