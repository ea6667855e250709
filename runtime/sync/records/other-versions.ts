import { isDeepStrictEqual } from 'node:util';
import { compareVersions } from '../../../common/compare-versions.ts';
import { asText } from '../../../common/json.ts';
import type { SyncUnit, VersionVector } from '../../../common/records/sync-unit.ts';
import { parseStamp, stampSource } from '../../../common/stamps.ts';
import { appVersion } from '../../../common/version.ts';
import type { CompanyPcs } from '../../devices/company-pcs.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { withoutDating } from '../parts/part-times.ts';
import type { SyncPeer } from '../sync-peer.ts';
import type { SyncRecords } from './sync-records.ts';

interface Written {
  /** The app's version. */
  version: string;
  kinds: string[];
}

const writtenBy = ['sync', 'written-by'] as const;
const passedOver = ['sync', 'passed-over'] as const;

/** By the PC, what it answered with less than it was told. */
const toldLater = 'sync.told-later';

/** The app on one PC may be newer than on another. */
export class OtherVersions {
  readonly #kv: KvStore;

  constructor(
    db: Database,
    private readonly version = appVersion,
  ) {
    this.#kv = new KvStore(db);
  }

  isOlder(pcs: Pick<CompanyPcs, 'store'>, { id }: SyncPeer): boolean {
    return compareVersions(asText(pcs.store.get(id)?.caps.version), this.version) < 0;
  }

  /** The PC cannot hold all that this record says. */
  tellLater({ kind, key }: Pick<SyncUnit, 'kind' | 'key'>, { id }: SyncPeer): void {
    this.#kv.set(toldLater, `${id}/${kind}/${key}`, { kind, key }, 0);
  }

  /** The PC is linked, and may have been updated since. */
  tellNow(records: SyncRecords, peer: SyncPeer): void {
    const { db, pcs } = records.services;
    const told = this.#kv.list<Pick<SyncUnit, 'kind' | 'key'>>(toldLater, `${peer.id}/`);
    if (told.length === 0 || this.isOlder(pcs, peer)) return;
    db.tx(() => {
      for (const { key, value } of told) {
        const unit = value && records.units.get(value.kind, value.key);
        if (unit && !unit.gone) records.stamp({ ...unit, at: unit.at + 1 });
        this.#kv.delete(toldLater, key);
      }
    });
  }

  /** The stamps of records whose kind or form this version does not know. */
  passOver(stamps: readonly string[], now: number): void {
    if (stamps.length === 0) return;
    const first = this.#passedOver();
    for (const v of stamps) {
      const [source = '', counter = 1] = [stampSource(v), parseStamp(v)?.counter];
      first[source] = Math.min(first[source] ?? counter, counter);
    }
    this.#kv.set(...passedOver, first, now);
  }

  /** The claim without what was passed over: this PC has sent that to nobody. */
  withoutPassedOver(claim: VersionVector): VersionVector {
    const first = this.#passedOver();
    return Object.fromEntries(
      Object.entries(claim).map(([source, c]) => [source, Math.min(c, (first[source] ?? c + 1) - 1)]),
    );
  }

  renumber(moved: (source: string) => string): void {
    const first = Object.entries(this.#passedOver());
    if (first.length > 0) this.#kv.set(...passedOver, Object.fromEntries(first.map(([src, c]) => [moved(src), c])), 0);
  }

  /**
   * After an update, in one step with the stamping of all changes: this version may read records otherwise, which is no change
   * of theirs, and know what the one before could not keep.
   */
  follow(records: SyncRecords, version: string): void {
    const { db, numbers, clock } = records.services;
    const self = records.self();
    const [before, now] = [
      this.#kv.get<Written>(...writtenBy),
      { version, kinds: records.kinds.map(({ name }) => name) },
    ];
    if (!self || isDeepStrictEqual(before, now)) return;
    db.tx(() => {
      this.#kv.set(...writtenBy, now, clock.now());
      if (!before) return;
      withoutDating(db, () => {
        for (const kind of records.kinds) if (!kind.isOutside) kind.updated?.();
      });
      db.run('DELETE FROM sync_marks');
      // The others say by themselves what has changed.
      const marked = records.kinds.flatMap((kind) => (kind.isOutside || kind.listen ? [] : kind.name));
      records.units.stale(marked);
      // From the first of them on, all comes again.
      for (const [source, counter] of Object.entries(this.#passedOver()))
        records.seen.lower(self.device, source, counter - 1);
      this.#kv.delete(...passedOver);
      if (now.kinds.every((kind) => before.kinds.includes(kind))) return;
      records.seen.drop(self.device);
      records.stamps.hold(`${self.user}.${self.device}.${numbers.counter()}`);
    });
  }

  #passedOver(): VersionVector {
    return this.#kv.get<VersionVector>(...passedOver) ?? {};
  }
}
