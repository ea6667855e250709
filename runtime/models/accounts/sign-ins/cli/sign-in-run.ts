import { dropUndefined } from '../../../../../common/columns.ts';
import type { SignInStart } from '../../../../../common/records/account.ts';
import { minuteMs, secondMs } from '../../../../../common/time/durations.ts';
import type { Timers } from '../../../../../common/time/timers.ts';
import type { ProcessLease } from '../../../../../machine/processes/process-lease.ts';
import type { SignInJob } from './spawn-sign-in.ts';
import { type SignInPage, watchSignInOutput } from './watch-sign-in-output.ts';

const pageWaitMs = 4 * secondMs;

export function signInTimeoutText(minutes: number): string {
  return `Sign-in stopped after waiting ${minutes} minutes.`;
}

/** One running sign-in or sign-out of a CLI, with what it has printed. */
export class SignInRun {
  /** Why the system ended it: "cancelled", or the text for the person. */
  stopped?: string;
  #page: SignInPage = {};
  #timer: unknown;
  #over = false;
  readonly #printed: Promise<void>;

  constructor(
    readonly job: SignInJob,
    readonly lease: ProcessLease,
    private readonly timers: Timers,
  ) {
    const wantsCode = !!job.away && !job.paste;
    this.#printed = new Promise((resolve) => {
      const found = ({ url, code }: SignInPage) => {
        if (this.#over) return;
        this.#page = { url: this.#page.url ?? url, code: this.#page.code ?? code };
        if (this.#page.url && (this.#page.code || !wantsCode)) resolve();
      };
      for (const stream of [lease.child.stdout, lease.child.stderr]) {
        if (stream) watchSignInOutput(stream, wantsCode, found);
      }
      void lease.exited.then(() => {
        this.#over = true;
        this.#page = {};
        timers.clear(this.#timer);
        resolve();
      });
    });
    this.wait();
  }

  /** Starts a hidden sign-in's time anew. A window is the person's to close. */
  wait(): void {
    const { action, terminal, away } = this.job;
    if (action !== 'login' || terminal) return;
    const minutes = away ? 15 : 5;
    this.timers.clear(this.#timer);
    this.#timer = this.timers.set(() => void this.stop(signInTimeoutText(minutes)), minutes * minuteMs);
  }

  async started(): Promise<SignInStart> {
    if (!this.job.terminal) await this.within(pageWaitMs, this.#printed);
    const { url, code } = this.#page;
    return url ? dropUndefined({ started: true, url, code, paste: this.job.paste }) : { started: true };
  }

  stop(reason = 'cancelled'): Promise<void> {
    this.stopped ??= reason;
    return this.lease.release();
  }

  async within(ms: number, work: Promise<unknown>): Promise<void> {
    let timer: unknown;
    await Promise.race([work, new Promise<void>((resolve) => (timer = this.timers.set(resolve, ms)))]);
    this.timers.clear(timer);
  }
}
