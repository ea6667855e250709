import { keepNewest } from '../../../common/keep-newest.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';

const idleMs = 15 * secondMs;
const mostJobs = 64;

/** Which turn uses which phones, so that a phone can show when an agent is done with it. */
export class PhoneJobs {
  readonly #phones = new Map<string, Set<string>>();
  readonly #idle = new Map<string, unknown>();

  constructor(
    private readonly timers: Timers,
    private readonly done: (job: string, deviceId: string) => void,
  ) {}

  used(job: string, deviceId: string): void {
    this.#wake(job);
    const phones = this.#phones.get(job) ?? new Set();
    this.#phones.delete(job);
    keepNewest(this.#phones.set(job, phones.add(deviceId)), mostJobs);
  }

  /** Its last step has ended; without another one soon, it is done. */
  rests(job: string): void {
    this.#wake(job);
    if (this.#phones.has(job))
      this.#idle.set(
        job,
        this.timers.set(() => this.finish(job), idleMs),
      );
  }

  finish(job: string): void {
    this.#wake(job);
    const phones = this.#phones.get(job) ?? [];
    this.#phones.delete(job);
    for (const deviceId of phones) this.done(job, deviceId);
  }

  stop(): void {
    for (const job of [...this.#idle.keys()]) this.#wake(job);
  }

  #wake(job: string): void {
    this.timers.clear(this.#idle.get(job));
    this.#idle.delete(job);
  }
}
