import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import { secondMs } from '../../../common/time/durations.ts';

const refusedMs = 2 * secondMs;
const freshPairingMs = 10 * secondMs;

interface Entry {
  attempts: number;
  timer?: NodeJS.Timeout;
}

/** When to try a PC again that could not be reached. */
export class DialRetry {
  readonly #entries = new Map<string, Entry>();
  readonly #refused = new Map<string, number>();
  #isOver = false;

  constructor(private readonly dial: (deviceId: string) => void) {}

  /** At least as long a wait as after `floor` failures. */
  schedule(deviceId: string, floor = 0): void {
    const entry = this.#entries.get(deviceId) ?? { attempts: 0 };
    if (entry.timer || this.#isOver) return;
    this.#entries.set(deviceId, entry);
    this.#after(deviceId, entry, backoffDelay(Math.max(entry.attempts, floor) + 1, backoffTable.link));
  }

  /** Right after the pairing the other PC may not have stored this one yet. */
  refused(deviceId: string, pairedAt: number, now: number): void {
    this.cancel(deviceId);
    if (this.#isOver || now - pairedAt >= freshPairingMs || this.#refused.get(deviceId) === pairedAt) return;
    this.#refused.set(deviceId, pairedAt);
    const entry = { attempts: 0 };
    this.#entries.set(deviceId, entry);
    this.#after(deviceId, entry, refusedMs);
  }

  /** Linked, but the other side has not spoken yet: a link that closes at once is dialled no sooner than one that fails. */
  pause(deviceId: string): void {
    const entry = this.#entries.get(deviceId);
    clearTimeout(entry?.timer);
    if (entry) entry.timer = undefined;
  }

  cancel(deviceId: string): void {
    clearTimeout(this.#entries.get(deviceId)?.timer);
    this.#entries.delete(deviceId);
  }

  attempts(deviceId: string): number {
    return this.#entries.get(deviceId)?.attempts ?? 0;
  }

  clear(): void {
    this.#isOver = true;
    for (const deviceId of [...this.#entries.keys()]) this.cancel(deviceId);
  }

  #after(deviceId: string, entry: Entry, ms: number): void {
    entry.timer = setTimeout(() => {
      entry.timer = undefined;
      entry.attempts++;
      this.dial(deviceId);
    }, ms).unref();
  }
}
