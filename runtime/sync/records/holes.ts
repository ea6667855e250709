import type { SyncUnit, SyncUnitWire, VersionVector } from '../../../common/records/sync-unit.ts';
import { parseStamp, stampSource } from '../../../common/stamps.ts';

type Version = Pick<SyncUnit, 'v' | 'at'>;

const mostOfMember = 500;

/** Versions that came but could not be stored. This device claims none of them, so they come again. */
export class Holes {
  readonly #byRecord = new Map<string, Map<string, Version>>();
  /** By member's device: from which version on there were too many to know each. */
  readonly #more = new Map<string, VersionVector>();

  /** Says whether it is a new one. `member`: the device of a member that sent it. */
  add({ k, id, v, at }: Pick<SyncUnitWire, 'k' | 'id' | 'v' | 'at'>, member?: string): boolean {
    const tag = `${k}/${id}`;
    const versions = this.#byRecord.get(tag) ?? new Map<string, Version>();
    if (versions.has(v)) return false;
    if (member !== undefined && this.#countOf(stampSource(v)) >= mostOfMember) {
      this.#addMore(member, v);
      return false;
    }
    this.#byRecord.set(tag, versions.set(v, { v, at }));
    return true;
  }

  /** The device is about to send all that this one does not claim. */
  comeAgain(member: string): void {
    this.#more.delete(member);
  }

  #addMore(member: string, v: string): void {
    const [from = '', counter = 1] = [stampSource(v), parseStamp(v)?.counter];
    const more = this.#more.get(member) ?? {};
    this.#more.set(member, { ...more, [from]: Math.min(counter, more[from] ?? counter) });
  }

  #countOf(source: string | undefined): number {
    let count = 0;
    for (const versions of this.#byRecord.values())
      for (const v of versions.keys()) if (stampSource(v) === source) count++;
    return count;
  }

  /** A version of the record is here now: those that it replaces will not be missed. */
  filled({ k, id }: Pick<SyncUnitWire, 'k' | 'id'>, replaces: (version: Version) => boolean): void {
    if (this.#byRecord.size === 0) return;
    const tag = `${k}/${id}`;
    const versions = this.#byRecord.get(tag);
    if (!versions) return;
    for (const version of versions.values()) if (replaces(version)) versions.delete(version.v);
    if (versions.size === 0) this.#byRecord.delete(tag);
  }

  /** The claim without what is missing, and all above it. */
  lower(claim: VersionVector): VersionVector {
    const lowered = { ...claim };
    for (const more of this.#more.values())
      for (const [from, counter] of Object.entries(more))
        if (lowered[from] !== undefined) lowered[from] = Math.min(lowered[from], counter - 1);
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
    this.#more.clear();
  }
}
