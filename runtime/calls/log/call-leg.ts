import { secondMs } from '../../../common/time/durations.ts';
import type { Timers } from '../../../common/time/timers.ts';
import type { CallSeat } from '../call-seat.ts';

export const seatHeldMs = 10 * secondMs;

/** A device of this PC in a call. When its last connection closes, its seat is held a while: links drop and return. */
export class CallLeg {
  shows?: 'screen' | 'camera';
  readonly #connections = new Set<AbortSignal>();
  readonly #closed = new AbortController();
  #timer: unknown;

  constructor(
    readonly seat: CallSeat,
    private readonly timers: Timers,
    private readonly lost: () => void,
  ) {}

  /** The device speaks through this connection too. */
  attend(connection: AbortSignal): void {
    if (this.#connections.has(connection)) return;
    if (!connection.aborted) {
      this.#connections.add(connection);
      const gone = () => {
        this.#connections.delete(connection);
        this.#wait();
      };
      connection.addEventListener('abort', gone, { once: true, signal: this.#closed.signal });
    }
    this.#wait();
  }

  close(): void {
    this.#closed.abort();
    this.timers.clear(this.#timer);
  }

  #wait(): void {
    this.timers.clear(this.#timer);
    this.#timer = this.#connections.size === 0 ? this.timers.set(this.lost, seatHeldMs) : undefined;
  }
}
