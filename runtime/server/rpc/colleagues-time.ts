import { unrefTimers } from '../../../common/time/timers.ts';

/** Shorter ones leave enough to others by themselves. */
const longMs = 10;

interface Turn {
  restsUntil: number;
  waiting: (() => void)[];
}

/** After each long step for a colleague, as much time is everybody else's: one could hold the runtime up by many others. */
export class ColleaguesTime {
  readonly #turns = new Map<string, Turn>();

  /** Begins the step, now or after those that wait already. */
  give(personId: string, step: () => void): void {
    const turn = this.#turns.get(personId) ?? { restsUntil: 0, waiting: [] };
    this.#turns.set(personId, turn);
    turn.waiting.push(step);
    if (turn.waiting.length === 1) this.#next(personId, turn);
  }

  #next(personId: string, turn: Turn): void {
    for (let step = turn.waiting[0]; step; step = turn.waiting[0]) {
      const start = performance.now();
      if (start < turn.restsUntil) {
        unrefTimers.set(() => this.#next(personId, turn), turn.restsUntil - start);
        return;
      }
      step();
      turn.waiting.shift();
      const end = performance.now();
      if (end - start > longMs) turn.restsUntil = end + (end - start);
    }
  }
}
