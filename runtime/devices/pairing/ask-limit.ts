import { OstrelError } from '../../../common/errors.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { networkOf } from '../../net/incoming/addresses.ts';

/** Where a request comes from. */
export interface Sender {
  address?: string;
  /** The meeting server says where. */
  isRelayed?: boolean;
}

const windowMs = 10 * minuteMs;
const perNetwork = 5;
/** The meeting server names its senders as it likes. */
const perServer = 10;
/** Of 10,000 codes. Whoever has many addresses still shows only so many, until one happens to be an honest device's. */
export const shownToAll = 20;
const maxNetworks = 1000;

/** A typed code has eight free digits, and the code to compare has four: nobody may try many of either. */
export class AskLimit {
  /** The network that asked last stands last. */
  readonly #asked = new Map<string, number[]>();
  #relayed: number[] = [];
  #shown: number[] = [];

  constructor(private readonly clock: Clock) {}

  /** A request from there, whatever becomes of it. */
  count({ address = 'unknown', isRelayed = false }: Sender): void {
    const network = networkOf(address);
    const times = this.#recent(this.#asked.get(network));
    this.#asked.delete(network);
    this.#asked.set(network, times);
    const [oldest] = this.#asked.keys();
    if (this.#asked.size > maxNetworks && oldest !== undefined) this.#asked.delete(oldest);
    if (times.length >= perNetwork) throw tooMany('Too many requests from this address. Try again in a few minutes.');
    if (isRelayed && this.#isServerFull()) throw othersAsked();
    times.push(this.clock.now());
    if (isRelayed) this.#relayed.push(this.clock.now());
  }

  /** A code to compare, which counts even when its request is withdrawn. */
  countShown({ address = 'unknown', isRelayed = false }: Sender): void {
    if (this.#isShownFull()) {
      this.#asked.get(networkOf(address))?.pop();
      if (isRelayed) this.#relayed.pop();
      throw othersAsked();
    }
    this.#shown.push(this.clock.now());
  }

  /** Others have asked so often that some new device is turned away. */
  isFull(): boolean {
    return this.#isShownFull() || this.#isServerFull();
  }

  /** The person adds a device now. Whoever has asked too often themselves still waits. */
  makeRoom(): void {
    this.#shown = [];
    this.#relayed = [];
  }

  #isShownFull(): boolean {
    this.#shown = this.#recent(this.#shown);
    return this.#shown.length >= shownToAll;
  }

  #isServerFull(): boolean {
    this.#relayed = this.#recent(this.#relayed);
    return this.#relayed.length >= perServer;
  }

  #recent(times: readonly number[] = []): number[] {
    const since = this.clock.now() - windowMs;
    return times.filter((at) => at > since);
  }
}

function othersAsked(): OstrelError {
  return tooMany(
    'Too many devices have asked to join here. Press “Add a device” there, or try again in a few minutes.',
  );
}

function tooMany(text: string): OstrelError {
  return new OstrelError('rate_limited', text);
}
