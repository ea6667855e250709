import { dropUndefined } from '../../../common/columns.ts';
import type { Clock } from '../../../common/time/clock.ts';

export interface FileNotice<Problem extends string = string> {
  problem: Problem;
  at: number;
  detail?: string;
}

/** What is wrong with one file now, if anything. */
export class NoticeSlot<Problem extends string = string> {
  #notice: FileNotice<Problem> | undefined;

  constructor(
    private readonly clock: Clock,
    private readonly onChange?: () => void,
  ) {}

  get notice(): FileNotice<Problem> | undefined {
    return this.#notice;
  }

  /** Says whether the notice changed; the same problem again keeps its time. */
  set(problem: Problem | undefined, detail?: string): boolean {
    const next =
      problem === undefined ? undefined : dropUndefined<FileNotice<Problem>>({ problem, at: this.clock.now(), detail });
    if (next?.problem === this.#notice?.problem && next?.detail === this.#notice?.detail) return false;
    this.#notice = next;
    this.onChange?.();
    return true;
  }
}
