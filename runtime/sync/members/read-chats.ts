import type { Services } from '../../services.ts';
import { keptByDevice } from '../../storage/sync-units/kept-by-device.ts';
import type { SyncPeer } from '../sync-peer.ts';

const namespace = keptByDevice.readChats;

/** From when on each device of a member has the lines of a chat. */
export class ReadChats {
  constructor(private readonly services: Pick<Services, 'kv' | 'clock'>) {}

  from({ device }: SyncPeer, chatId: string): number | undefined {
    return this.services.kv.get<number>(namespace, `${device}/${chatId}`);
  }

  note({ device }: SyncPeer, chatId: string, from: number | undefined): void {
    const { kv, clock } = this.services;
    if (from === undefined) kv.delete(namespace, `${device}/${chatId}`);
    else kv.set(namespace, `${device}/${chatId}`, from, clock.now());
  }

  /** A line of the chat was kept from the device: once its person is in again, it gets them all anew. */
  noteKept(peer: SyncPeer, chatId: string): void {
    if (this.from(peer, chatId) !== undefined) this.note(peer, chatId, undefined);
  }

  list({ device }: SyncPeer): string[] {
    return this.services.kv.list(namespace, `${device}/`).map(({ key }) => key.slice(`${device}/`.length));
  }
}
