import type { VersionVector } from '../../../common/records/sync-unit.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { vectorHolds } from './read-wire.ts';

export const mostKept = 20;

/**
 * What other devices held at the time of a version of theirs. `SyncSeen` knows what they hold by now: what was sent to them a
 * moment ago may be among it before their own news is here.
 */
export class HeldThen {
  readonly #told = new Map<number, { own: number; held: VersionVector }[]>();

  /** What a device itself says that it holds, or held. This one notes it as it removes a chat. */
  heard({ user, device }: Pick<SyncPeer, 'user' | 'device'>, held: VersionVector): void {
    const told = this.#told.get(device) ?? [];
    const own = held[`${user}.${device}`] ?? 0;
    // Of what it held at a version, the first that it says tells most.
    if (own <= (told.at(-1)?.own ?? 0)) return;
    this.#told.set(device, [...told, { own, held: { ...held } }].slice(-mostKept));
  }

  /** As it is told to others; the latest last. */
  of(device: number): VersionVector[] {
    return (this.#told.get(device) ?? []).map(({ held }) => held);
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
