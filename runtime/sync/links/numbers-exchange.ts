import { guarded } from '../../../machine/log/log.ts';
import { listsWithinRights } from '../../devices/company/lists-within-rights.ts';
import { settleDeviceRelations } from '../../devices/company/relations.ts';
import type { PeerLists } from '../../numbers/merge/peer-lists.ts';
import type { Services } from '../../services.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { readLists } from './read-lists.ts';

type Needs = Pick<Services, 'sync' | 'numbers' | 'pcs' | 'devices' | 'log'>;

/**
 * Keys and stamps name users and devices by number, so two devices agree on those before they exchange anything else, and
 * again whenever numbers moved on one of them.
 */
export class NumbersExchange {
  constructor(private readonly services: Needs) {}

  /** `ask` sends our lists, and gives those of the device. */
  async ask(peer: SyncPeer, ask: (ours: unknown) => Promise<unknown>): Promise<void> {
    const { numbers } = this.services;
    await numbers.exchange(async (ours) => this.#within(peer.id, readLists(await ask(ours))));
    this.#haveAgreed(peer.id);
  }

  async answer(caller: string, params: unknown): Promise<unknown> {
    const { ours } = await this.services.numbers.answer(this.#within(caller, readLists(params)));
    this.#haveAgreed(caller);
    return ours;
  }

  #within(deviceId: string, lists: PeerLists): PeerLists {
    const { numbers, pcs, devices: mesh } = this.services;
    const key = pcs.store.get(deviceId)?.publicKey ?? '';
    return listsWithinRights(numbers, key, lists, (other) => mesh.hooks.company?.isRemoved(other) ?? false);
  }

  #haveAgreed(id: string): void {
    this.services.sync.records.agree({ id });
    guarded(this.services.log, 'device relations not settled', () => settleDeviceRelations(this.services));
  }
}
