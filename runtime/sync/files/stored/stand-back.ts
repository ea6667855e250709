import { minuteMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import type { Holder } from '../pieces/read-pieces.ts';

/** A piece that takes longer keeps people's words waiting, which go over the same line. */
const quickMs = 400;
/** After such a piece, the line is free for so many times as long. */
const restTimes = 3;

/** For a file that nobody waits for: it lets those that somebody does go first, and leaves a slow line free most of the time. */
export class StandBack {
  #isOver = false;
  #end = () => {};
  readonly #over = new Promise<void>((resolve) => {
    this.#end = resolve;
  });

  /** `others` resolves once the files that are waited for have come; nothing when there are none. */
  constructor(private readonly others: () => Promise<unknown> | undefined) {}

  /** Now somebody waits for it. */
  end(): void {
    this.#isOver = true;
    this.#end();
  }

  slowed(holder: Holder): Holder {
    return {
      ...holder,
      get: async (offset) => {
        for (let others = this.others(); others && !this.#isOver; others = this.others())
          await Promise.race([others, this.#over]);
        const start = performance.now();
        const piece = await holder.get(offset);
        const took = performance.now() - start;
        if (took > quickMs) await this.#rest(Math.min(minuteMs, took * restTimes));
        return piece;
      },
    };
  }

  async #rest(ms: number): Promise<void> {
    let timer: unknown;
    const rested = new Promise<void>((resolve) => {
      timer = unrefTimers.set(resolve, ms);
    });
    await Promise.race([rested, this.#over]);
    unrefTimers.clear(timer);
  }
}
