import { OstrelError } from '../../../common/errors.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { networkOf } from '../../net/incoming/addresses.ts';

const windowMs = 10 * minuteMs;
const perNetwork = 5;
/** The meeting server names its senders as it likes, so all of them are one. */
const relay = 'relay';
const perServer = 10;
/** Of 10,000 codes. Whoever has many addresses still shows only so many, until one happens to be an honest device's. */
const shownToAll = 20;
const tidyAt = 256;

/** A typed code has eight free digits, and the code to compare has four: nobody may try many of either. */
export class AskLimit {
  readonly #asked = new Map<string, number[]>();
  #shown: number[] = [];

  constructor(private readonly clock: Clock) {}

  /** A request from there, whatever becomes of it. */
  count(address?: string, isRelayed = false): void {
    const sender = senderOf(address, isRelayed);
    if (!this.#asked.has(sender) && this.#asked.size >= tidyAt)
      for (const [other, times] of this.#asked) if (this.#recent(times).length === 0) this.#asked.delete(other);
    const times = this.#recent(this.#asked.get(sender));
    this.#asked.set(sender, times);
    if (times.length >= (isRelayed ? perServer : perNetwork))
      throw tooMany('Too many requests from this address. Try again in a few minutes.');
    times.push(this.clock.now());
  }

  /** A code to compare, which counts even when its request is withdrawn. */
  countShown(address?: string, isRelayed = false): void {
    if (this.isFull()) {
      // It is others who have asked too often.
      this.#asked.get(senderOf(address, isRelayed))?.pop();
      throw tooMany(
        'Too many devices have asked to join here. Press “Add a device” there, or try again in a few minutes.',
      );
    }
    this.#shown.push(this.clock.now());
  }

  isFull(): boolean {
    this.#shown = this.#recent(this.#shown);
    return this.#shown.length >= shownToAll;
  }

  /** The person adds a device now. Whoever has asked too often themselves still waits. */
  makeRoom(): void {
    this.#shown = [];
    this.#asked.delete(relay);
  }

  #recent(times: readonly number[] = []): number[] {
    const since = this.clock.now() - windowMs;
    return times.filter((at) => at > since);
  }
}

function senderOf(address = 'unknown', isRelayed: boolean): string {
  return isRelayed ? relay : networkOf(address);
}

function tooMany(text: string): OstrelError {
  return new OstrelError('rate_limited', text);
}
