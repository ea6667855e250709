import type { VersionVector } from '../../../common/records/sync-unit.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { vectorHolds } from './read-wire.ts';

const mostKept = 50;

/**
 * What other devices held at the time of a version of theirs. `SyncSeen` knows what they hold by now: what was sent to them a
 * moment ago may be among it before their own news is here.
 */
export class HeldThen {
  readonly #told = new Map<number, { own: number; held: VersionVector }[]>();

  /** The device says itself what it holds. */
  heard({ user, device }: Pick<SyncPeer, 'user' | 'device'>, held: VersionVector): void {
    const told = this.#told.get(device) ?? [];
    const own = held[`${user}.${device}`] ?? 0;
    // Of what it held at a version, the first that it says tells most.
    if (own <= (told.at(-1)?.own ?? 0)) return;
    this.#told.set(device, [...told, { own, held: { ...held } }].slice(-mostKept));
  }

  /** Whether that device is known to have made the one version without holding the other. */
  lacked(device: number, made: string, other: string): boolean {
    const told = this.#told.get(device) ?? [];
    return told.some(({ held }) => vectorHolds(held, made) && !vectorHolds(held, other));
  }

  clear(): void {
    this.#told.clear();
  }
}
