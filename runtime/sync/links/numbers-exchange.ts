import { OstrelError } from '../../../common/errors.ts';
import { asObject, asObjects, asText } from '../../../common/json.ts';
import type { NumbersLists } from '../../../common/records/numbers.ts';
import { ceoDevice } from '../../devices/company/company-rights.ts';
import { listsWithinRights } from '../../devices/company/lists-within-rights.ts';
import { mergedAddresses } from '../../devices/mesh/device-info.ts';
import type { PeerLists } from '../../numbers/merge/peer-lists.ts';
import type { Services } from '../../services.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { awaitsPlace, mayPlaceThis, type Placement, placeOf, readPlacement } from './placement.ts';
import { readLists } from './read-lists.ts';

type Needs = Pick<Services, 'sync' | 'numbers' | 'pcs' | 'devices' | 'log'>;
type Ask = (ours: unknown) => Promise<unknown>;

class Placed extends Error {
  constructor(readonly placement: Placement) {
    super('That device placed this one in the company.');
  }
}

/**
 * Keys and stamps name users and devices by number, so two devices agree on those before they exchange anything else, and
 * again whenever numbers moved on one of them.
 */
export class NumbersExchange {
  constructor(private readonly services: Needs) {}

  /** `ask` sends our lists, and gives what the device answers. */
  async ask({ id }: Pick<SyncPeer, 'id'>, ask: Ask): Promise<void> {
    const { numbers, sync } = this.services;
    const lists = async (ours: NumbersLists) => {
      const answer = await ask(this.#withAddresses(ours));
      const placement = readPlacement(answer);
      if (placement) throw new Placed(placement);
      return this.#take(id, answer);
    };
    try {
      await numbers.exchange(lists);
    } catch (error) {
      if (!(error instanceof Placed)) throw error;
      await this.#join(id, error.placement);
      await numbers.exchange(lists);
    }
    sync.records.agree({ id });
  }

  async answer(caller: string, params: unknown): Promise<unknown> {
    const { numbers, sync, log } = this.services;
    const me = placeOf(this.services, caller, readLists(params));
    if (me) {
      log.info('a PC from before is placed in the company', { deviceId: caller, ...me });
      return { ...numbers.lists(), me };
    }
    const { ours } = await numbers.answer(this.#take(caller, params));
    sync.records.agree({ id: caller });
    return this.#withAddresses(ours);
  }

  /** Whether that PC, which our own lists do not know, may know which place this one has. */
  mayPlace(deviceId: string): boolean {
    const { joinedAs, revokedAt } = this.services.pcs.store.get(deviceId) ?? {};
    return joinedAs === 'employee' && revokedAt === undefined && awaitsPlace(this.services);
  }

  async #join(placerId: string, placement: Placement): Promise<void> {
    if (!mayPlaceThis(this.services, placerId, placement)) {
      const text = 'That device placed this one in the company, but it may not place this device.';
      throw new OstrelError('forbidden', text);
    }
    await this.services.numbers.join(placement, placement.me);
    this.services.log.info('this PC is a device of the company now', { ...placement.me });
  }

  /** A PC whose port has changed is found again by those that were off meanwhile: others in its reach tell them. */
  #withAddresses({ users, devices }: NumbersLists): unknown {
    const { pcs, devices: mesh } = this.services;
    const addressesOf = ({ kind, ref }: NumbersLists['devices'][number]) =>
      kind === 'pc' && mesh.isOnline(ref) ? pcs.store.get(ref)?.addresses : undefined;
    return { users, devices: devices.map((device) => ({ ...device, addresses: addressesOf(device) })) };
  }

  #take(deviceId: string, lists: unknown): PeerLists {
    const { numbers, pcs, devices: mesh } = this.services;
    const key = pcs.store.get(deviceId)?.publicKey ?? '';
    const isOwn = numbers.deviceByKey(key)?.user === numbers.self()?.user;
    if (isOwn || ceoDevice(numbers, key)) this.#takeAddresses(asObject(lists).devices);
    return listsWithinRights(numbers, key, readLists(lists), (other) => mesh.hooks.company?.isRemoved(other) ?? false);
  }

  #takeAddresses(devices: unknown): void {
    const { pcs, devices: mesh } = this.services;
    for (const { ref, addresses } of asObjects(devices)) {
      const pc = pcs.store.get(asText(ref));
      if (pc?.kind !== 'pc' || pc.self || mesh.isOnline(pc.id)) continue;
      const merged = mergedAddresses(addresses, pc);
      if (merged.some((address) => !pc.addresses.includes(address))) pcs.store.patch(pc.id, { addresses: merged });
    }
  }
}
