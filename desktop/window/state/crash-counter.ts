import { minuteMs, secondMs } from '../../../common/time/durations.ts';

export type CrashAnswer = { kind: 'ignore' } | { kind: 'reload'; afterMs: number } | { kind: 'stop'; why: string };

const harmless = ['clean-exit', 'killed by the app'];
const blocked = ['launch-failed', 'integrity-failure'];
const mostInAMinute = 3;

/** Whether a page that went away is loaded again. */
export class CrashCounter {
  #crashes: number[] = [];

  gone(reason: string, now: number): CrashAnswer {
    if (harmless.includes(reason)) return { kind: 'ignore' };
    if (blocked.includes(reason)) return { kind: 'stop', why: 'blocked' };
    this.#crashes = [...this.#crashes.filter((at) => now - at < minuteMs), now];
    if (this.#crashes.length > mostInAMinute) return { kind: 'stop', why: 'repeated' };
    return { kind: 'reload', afterMs: secondMs / 2 };
  }

  reset(): void {
    this.#crashes = [];
  }
}
