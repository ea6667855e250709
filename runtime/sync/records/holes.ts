import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { parseStamp, stampSource } from '../../../common/stamps.ts';

type Version = Pick<SyncUnit, 'kind' | 'key' | 'v' | 'at'>;

/** Versions that came but could not be stored. This device claims none of them, so they come again. */
export class Holes {
  readonly #byStamp = new Map<string, Version>();

  add({ k, id, v, at }: Pick<SyncUnitWire, 'k' | 'id' | 'v' | 'at'>): void {
    this.#byStamp.set(`${k}/${id}@${v}`, { kind: k, key: id, v, at });
  }

  /** A version of the record is here now: those that it replaces will not be missed. */
  filled({ kind, key }: Pick<Version, 'kind' | 'key'>, replaces: (version: Version) => boolean): void {
    for (const [name, hole] of this.#byStamp) {
      if (hole.kind === kind && hole.key === key && replaces(hole)) this.#byStamp.delete(name);
    }
  }

  /** The claim without what is missing, and all above it. */
  lower(claim: VersionVector): VersionVector {
    const lowered = { ...claim };
    for (const { v } of this.#byStamp.values()) {
      const [from = '', counter = 1] = [stampSource(v), parseStamp(v)?.counter];
      if (lowered[from] !== undefined) lowered[from] = Math.min(lowered[from], counter - 1);
    }
    return lowered;
  }

  clear(): void {
    this.#byStamp.clear();
  }
}
