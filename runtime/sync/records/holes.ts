import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { parseStamp, stampSource } from '../../../common/stamps.ts';

type Version = Pick<SyncUnit, 'v' | 'at'>;

/** Versions that came but could not be stored. This device claims none of them, so they come again. */
export class Holes {
  readonly #byRecord = new Map<string, Map<string, Version>>();

  add({ k, id, v, at }: Pick<SyncUnitWire, 'k' | 'id' | 'v' | 'at'>): void {
    const tag = `${k}/${id}`;
    const versions = this.#byRecord.get(tag) ?? new Map<string, Version>();
    this.#byRecord.set(tag, versions.set(v, { v, at }));
  }

  /** A version of the record is here now: those that it replaces will not be missed. */
  filled({ k, id }: Pick<SyncUnitWire, 'k' | 'id'>, replaces: (version: Version) => boolean): void {
    const tag = `${k}/${id}`;
    const versions = this.#byRecord.get(tag);
    if (!versions) return;
    for (const version of versions.values()) if (replaces(version)) versions.delete(version.v);
    if (versions.size === 0) this.#byRecord.delete(tag);
  }

  /** The claim without what is missing, and all above it. */
  lower(claim: VersionVector): VersionVector {
    const lowered = { ...claim };
    for (const versions of this.#byRecord.values()) {
      for (const v of versions.keys()) {
        const [from = '', counter = 1] = [stampSource(v), parseStamp(v)?.counter];
        if (lowered[from] !== undefined) lowered[from] = Math.min(lowered[from], counter - 1);
      }
    }
    return lowered;
  }

  clear(): void {
    this.#byRecord.clear();
  }
}
