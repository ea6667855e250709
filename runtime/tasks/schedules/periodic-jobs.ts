import type { Clock } from '../../../common/time/clock.ts';
import { guardedAsync, type Log } from '../../../machine/log/log.ts';

interface Job {
  /** When the job is due; infinite while it runs, so that two runs never overlap. */
  at: number;
  everyMs: number;
  run(): unknown;
}

/** The runtime's own recurring work. An interval counts from the end of a run. */
export class PeriodicJobs {
  readonly #jobs = new Set<Job>();

  constructor(
    private readonly clock: Clock,
    private readonly log: Log,
    private readonly onChange: () => void,
  ) {}

  add(job: Job): () => void {
    this.#jobs.add(job);
    this.onChange();
    return () => {
      this.#jobs.delete(job);
      this.onChange();
    };
  }

  /** Infinite when none waits. */
  nextAt(): number {
    return Math.min(...Array.from(this.#jobs, ({ at }) => at));
  }

  runDue(now: number): void {
    for (const job of this.#jobs) if (job.at <= now) void this.#run(job);
  }

  /** After the clock was ahead, by which the jobs had planned their next runs. */
  planAnew(): void {
    const now = this.clock.now();
    for (const job of this.#jobs) if (job.at < Number.POSITIVE_INFINITY) job.at = Math.min(job.at, now + job.everyMs);
  }

  async #run(job: Job): Promise<void> {
    job.at = Number.POSITIVE_INFINITY;
    await guardedAsync(this.log, 'scheduler: job failed', () => Promise.resolve().then(job.run));
    job.at = this.clock.now() + job.everyMs;
    this.onChange();
  }
}
