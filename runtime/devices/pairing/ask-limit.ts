import { randomInt } from 'node:crypto';
import { placeDigits } from '../../../common/devices/pair-code.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { blockOf, networkOf } from '../../net/incoming/addresses.ts';

/** Where a request comes from. */
export interface Sender {
  address?: string;
  /** The meeting server says where. */
  isRelayed?: boolean;
}

export const windowMs = 10 * minuteMs;
const perNetwork = 5;
/** The meeting server names its senders as it likes. */
const perServer = 10;
/**
 * Of 10,000 codes. Whoever has many addresses still shows only so many, until one happens to be an honest device's. Then
 * each block of addresses has an equal share, so who comes from another one gets in.
 */
export const shownToAll = 20;
const maxNetworks = 1000;

/** A typed code has eight free digits, and the code to compare has four: nobody may try many of either. */
export class AskLimit {
  /** The network that asked last stands last. */
  readonly #asked = new Map<string, number[]>();
  #relayed: number[] = [];
  #shown: { at: number; block: string }[] = [];
  #place?: { digits: string; endsAt: number };

  constructor(private readonly clock: Clock) {}

  /** A request from there, whatever becomes of it. Gives the place that it has by the digits that it brings. */
  count({ address = 'unknown', isRelayed = false }: Sender, brought?: unknown): string | undefined {
    if (this.place && brought === this.place) return this.place;
    const network = networkOf(address);
    const times = this.#recent(this.#asked.get(network));
    this.#asked.delete(network);
    this.#asked.set(network, times);
    const [oldest] = this.#asked.keys();
    if (this.#asked.size > maxNetworks && oldest !== undefined) this.#asked.delete(oldest);
    if (times.length >= perNetwork) throw tooMany('Too many requests from this address. Try again in a few minutes.');
    const isTurnedAway = (isRelayed && this.#isServerFull()) || !this.#hasShare(blockOfSender({ address, isRelayed }));
    // Nobody may try many of those digits.
    if (!isTurnedAway || brought !== undefined) times.push(this.clock.now());
    if (isTurnedAway) throw othersAsked();
    if (isRelayed) this.#relayed.push(this.clock.now());
    return undefined;
  }

  /** A code to compare, which counts even when its request is withdrawn. */
  countShown({ address = 'unknown', isRelayed = false }: Sender): void {
    const block = blockOfSender({ address, isRelayed });
    if (!this.#hasShare(block)) {
      this.#asked.get(networkOf(address))?.pop();
      if (isRelayed) this.#relayed.pop();
      throw othersAsked();
    }
    this.#shown.push({ at: this.clock.now(), block });
  }

  /** Others have asked so often that some new device is turned away. */
  isFull(): boolean {
    return this.#isShownFull() || this.#isServerFull();
  }

  /** The person adds a device now. Whoever has asked too often themselves still waits. */
  makeRoom(): void {
    this.#shown = [];
    this.#relayed = [];
    const digits = this.place ?? `${randomInt(10 ** placeDigits)}`.padStart(placeDigits, '0');
    this.#place = { digits, endsAt: this.clock.now() + windowMs };
  }

  /** What that press shows, and no crowd knows: the first device that brings it is shown whoever else has asked. */
  get place(): string | undefined {
    return this.#place && this.#place.endsAt > this.clock.now() ? this.#place.digits : undefined;
  }

  takePlace(place: string): void {
    if (place !== this.place) throw othersAsked();
    this.#place = undefined;
  }

  #isShownFull(): boolean {
    const since = this.clock.now() - windowMs;
    this.#shown = this.#shown.filter(({ at }) => at > since);
    return this.#shown.length >= shownToAll;
  }

  #hasShare(block: string): boolean {
    if (!this.#isShownFull()) return true;
    const blocks = this.#shown.map((shown) => shown.block);
    const share = Math.floor(shownToAll / new Set([...blocks, block]).size);
    return blocks.filter((each) => each === block).length < share;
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

/** The meeting server is one, whatever it says of its senders. */
function blockOfSender({ address = 'unknown', isRelayed }: Sender): string {
  return isRelayed ? 'relay' : blockOf(address);
}

function othersAsked(): OstrelError {
  return tooMany(
    'Too many devices have asked to join here. Press “Add a device” there, or try again in a few minutes.',
  );
}

function tooMany(text: string): OstrelError {
  return new OstrelError('rate_limited', text);
}
