import type { Run } from '../../../../common/records/run.ts';
import { minuteMs } from '../../../../common/time/durations.ts';

const afterglowMs = 2 * minuteMs;

export function endsTurn({ status }: Pick<Run, 'status'>): boolean {
  return status === 'done' || status === 'failed' || status === 'interrupted';
}

/** Whether agents work, and on which accounts. They count as working for a while after the last turn. */
export class WorkInFlight {
  readonly #accountOfRun = new Map<string, string | undefined>();
  #lastEnd = -Infinity;
  #since = 0;

  note(run: Pick<Run, 'id' | 'status' | 'accountId'>, now: number): void {
    if (run.status === 'queued' || run.status === 'running') {
      if (!this.working(now)) this.#since = now;
      this.#accountOfRun.set(run.id, run.accountId);
    } else if (this.#accountOfRun.delete(run.id) || endsTurn(run)) this.#lastEnd = now;
  }

  working(now: number): boolean {
    return this.#accountOfRun.size > 0 || now < this.#lastEnd + afterglowMs;
  }

  workedMs(now: number): number {
    return this.working(now) ? now - this.#since : 0;
  }

  uses(accountId: string): boolean {
    return [...this.#accountOfRun.values()].includes(accountId);
  }

  /** When the working time runs out unless another turn starts. */
  endsAt(now: number): number | undefined {
    return this.#accountOfRun.size === 0 && this.working(now) ? this.#lastEnd + afterglowMs : undefined;
  }
}
