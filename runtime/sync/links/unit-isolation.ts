import type { SyncUnit } from '../../../common/records/sync-unit.ts';
import type { Log } from '../../../machine/log/log.ts';
import { unitTag } from './sync-link.ts';

const mostAtOnce = 1000;

/** A record that ends the other side's runtime does so each time; a cable is seldom pulled so often at the same one. */
const dropsToHold = 5;

interface Suspects {
  versions: Set<string>;
  /** So many of them go into one call. */
  most: number;
  /** How often the last one left went out alone, and the device was gone. */
  drops: number;
}

const versionOf = (unit: SyncUnit) => `${unitTag(unit)}@${unit.v}`;

/**
 * Finds the one record whose sending breaks a link, by halves: the calls that broke go out again in smaller ones. That
 * version then stays here, and the others get through.
 */
export class UnitIsolation {
  readonly #suspects = new Map<string, Suspects>();
  readonly #held = new Map<string, Map<string, string>>();

  constructor(private readonly log: Log) {}

  isSuspect(peerId: string, unit: SyncUnit): boolean {
    return this.#suspects.get(peerId)?.versions.has(versionOf(unit)) ?? false;
  }

  most(peerId: string, areSuspects: boolean): number {
    return areSuspects ? (this.#suspects.get(peerId)?.most ?? mostAtOnce) : mostAtOnce;
  }

  isHeld(peerId: string, unit: SyncUnit): boolean {
    return this.#held.get(peerId)?.has(versionOf(unit)) ?? false;
  }

  /** The stamps that the device must go on lacking. */
  held(peerId: string): Iterable<string> {
    return this.#held.get(peerId)?.values() ?? [];
  }

  /** `hasAnswered`: it refused them. That it was gone, or late, may have had any reason. */
  broke(peerId: string, units: readonly SyncUnit[], hasAnswered: boolean): void {
    const [first] = units;
    if (!first) return;
    const known = this.#suspects.get(peerId);
    const isLast = units.length === 1 && known?.versions.size === 1 && known.versions.has(versionOf(first));
    if (!isLast || known.most > 1) {
      const most = Math.max(1, Math.floor(units.length / 2));
      this.#suspects.set(peerId, { versions: new Set(units.map(versionOf)), most, drops: 0 });
      return;
    }
    known.drops++;
    if (!hasAnswered && known.drops < dropsToHold) return;
    this.#suspects.delete(peerId);
    const held = this.#held.get(peerId) ?? new Map<string, string>();
    this.#held.set(peerId, held.set(versionOf(first), first.v));
    const { kind, key } = first;
    const message = 'sync unit breaks the link – held out for that device and answered as failed';
    this.log.warn(message, { peer: peerId, kind, key });
  }

  took(peerId: string, units: readonly SyncUnit[]): void {
    const suspects = this.#suspects.get(peerId);
    for (const unit of units) suspects?.versions.delete(versionOf(unit));
    if (suspects?.versions.size === 0) this.#suspects.delete(peerId);
  }
}
