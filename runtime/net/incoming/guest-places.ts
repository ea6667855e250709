import type { EventEmitter } from 'node:events';
import { networkOf } from './addresses.ts';

/** For each network that guests come from, and for all of them. */
interface Most {
  readonly each: number;
  readonly all: number;
}

/**
 * Room for what somebody causes who has proved nothing yet. A new one always gets a place, so whoever means it gets in
 * while others idle: the oldest of its own network goes, or of the network that has taken most.
 */
export class FairPlaces<Guest> {
  readonly #networks = new Map<string, Set<Guest>>();
  readonly #networkOf = new Map<Guest, string>();

  constructor(
    private readonly most: Most,
    private readonly turnAway: (guest: Guest) => void,
  ) {}

  add(guest: Guest, address: string | undefined): void {
    const network = networkOf(address ?? '');
    const guests = this.#networks.get(network) ?? new Set();
    this.#networks.set(network, guests.add(guest));
    this.#networkOf.set(guest, network);
    if (guests.size > this.most.each) this.#makeRoom(guests);
    else if (this.#networkOf.size > this.most.all) this.#makeRoom(this.#fullest());
  }

  /** It has proved itself, or gone. Says whether it had a place. */
  leave(guest: Guest): boolean {
    const network = this.#networkOf.get(guest);
    if (network === undefined) return false;
    this.#networkOf.delete(guest);
    const guests = this.#networks.get(network);
    guests?.delete(guest);
    if (guests?.size === 0) this.#networks.delete(network);
    return true;
  }

  #makeRoom([oldest]: Iterable<Guest>): void {
    if (oldest === undefined) return;
    this.leave(oldest);
    this.turnAway(oldest);
  }

  #fullest(): Set<Guest> {
    return [...this.#networks.values()].reduce((most, guests) => (guests.size > most.size ? guests : most));
  }
}

/** For connections, which leave as they close. */
export class GuestPlaces<Guest extends EventEmitter> extends FairPlaces<Guest> {
  override add(guest: Guest, address: string | undefined): void {
    guest.once('close', () => this.leave(guest));
    super.add(guest, address);
  }
}
