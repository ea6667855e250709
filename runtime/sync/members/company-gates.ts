import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { parseStamp } from '../../../common/stamps.ts';
import type { Services } from '../../services.ts';
import type { Admitted, SyncGates } from '../sync-gates.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { fitsOnPhone, isPlanShared, isSharedAmongOwn } from './own-devices.ts';
import { type Seat, seatOf } from './seat.ts';

/** Which device gets a record, and what is taken from it. */
export class CompanyGates implements SyncGates {
  readonly #seats = new Map<number, Seat | undefined>();
  #readAt = -1;

  constructor(private readonly services: Services) {}

  outgoing(unit: SyncUnitWire, to: SyncPeer): SyncUnitWire | undefined {
    const { clock } = this.services;
    const seats = this.#seatsOf(to);
    if (!seats || (!seats[1].isPc && !fitsOnPhone(unit, clock.now()))) return undefined;
    return this.#isShared(unit, seats, to) ? unit : undefined;
  }

  incoming(unit: SyncUnitWire, from: SyncPeer): Admitted | undefined {
    const seats = this.#seatsOf(from);
    if (!seats || (!seats[1].isPc && parseStamp(unit.v)?.device !== from.device)) return undefined;
    return this.#isShared(unit, seats, from) ? { wire: unit } : undefined;
  }

  sent(): void {}

  #isShared(unit: SyncUnitWire, [here, there]: [Seat, Seat], peer: SyncPeer): boolean {
    if (unit.k === 'readings' || unit.k === 'logins') return isPlanShared(this.services, unit.id, here, there);
    return here.person === there.person && isSharedAmongOwn(this.services, unit, [here, there], peer);
  }

  /** This device's and the other one's. */
  #seatsOf({ device }: SyncPeer): [Seat, Seat] | undefined {
    const [here, there] = [this.#seat(this.services.numbers.self()?.device ?? 0), this.#seat(device)];
    return here && there && [here, there];
  }

  #seat(device: number): Seat | undefined {
    const { db } = this.services;
    if (this.#readAt !== db.writes) this.#seats.clear();
    this.#readAt = db.writes;
    if (!this.#seats.has(device)) this.#seats.set(device, seatOf(db, device));
    return this.#seats.get(device);
  }
}
