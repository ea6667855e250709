import type { EventEmitter } from 'node:events';
import { blockOf, networkOf } from './addresses.ts';

/** For each network that guests come from, and for all of them. */
interface Most {
  readonly each: number;
  readonly all: number;
  /** A network with no more than that is no fuller than others. */
  readonly few?: number;
}

/**
 * Room for what somebody causes who has proved nothing yet. A new one always gets a place, so whoever means it gets in
 * while others idle: the oldest of its own network goes, or of the fullest network in the block that has taken most.
 */
export class FairPlaces<Guest> {
  /** By block, then by network. */
  readonly #blocks = new Map<string, Map<string, Set<Guest>>>();
  readonly #networkOf = new Map<Guest, string>();

  constructor(
    private readonly most: Most,
    private readonly turnAway: (guest: Guest) => void,
  ) {}

  add(guest: Guest, address: string | undefined): void {
    const network = networkOf(address ?? '');
    const networks = this.#blocks.get(blockOf(network)) ?? new Map<string, Set<Guest>>();
    const guests = networks.get(network) ?? new Set();
    this.#blocks.set(blockOf(network), networks.set(network, guests.add(guest)));
    this.#networkOf.set(guest, network);
    if (guests.size > this.most.each) this.#makeRoom(guests);
    else if (this.#networkOf.size > this.most.all) this.#makeRoom(this.#fullest());
  }

  /** It has proved itself, or gone. Says whether it had a place. */
  leave(guest: Guest): boolean {
    const network = this.#networkOf.get(guest);
    if (network === undefined) return false;
    this.#networkOf.delete(guest);
    const networks = this.#blocks.get(blockOf(network));
    const guests = networks?.get(network);
    guests?.delete(guest);
    if (guests?.size === 0) networks?.delete(network);
    if (networks?.size === 0) this.#blocks.delete(blockOf(network));
    return true;
  }

  #makeRoom([oldest]: Iterable<Guest> = []): void {
    if (oldest === undefined) return;
    this.leave(oldest);
    this.turnAway(oldest);
  }

  #fullest(): Set<Guest> | undefined {
    const blocks = Array.from(this.#blocks.values(), (networks) => [...networks.values()]);
    const block = largest(blocks, (networks) => networks.reduce((sum, { size }) => sum + size, 0));
    return largest(block ?? [], ({ size }) => Math.max(size, this.most.few ?? 0));
  }
}

/** The first of them. */
function largest<Item>(items: Item[], sizeOf: (item: Item) => number): Item | undefined {
  const sizes = items.map(sizeOf);
  return items[sizes.indexOf(Math.max(...sizes))];
}

/** For connections, which leave as they close. */
export class GuestPlaces<Guest extends EventEmitter> extends FairPlaces<Guest> {
  override add(guest: Guest, address: string | undefined): void {
    guest.once('close', () => this.leave(guest));
    super.add(guest, address);
  }
}
