import type { SyncUnit, VersionVector } from '../../../common/records/sync-unit.ts';
import { parseStamp, stampSource } from '../../../common/stamps.ts';
import type { Services } from '../../services.ts';
import { givenBefore, leap } from '../../storage/numbers/given-before.ts';
import { Restored } from '../../storage/sync-units/restored.ts';
import { SyncUnits } from '../../storage/sync-units/sync-units.ts';
import type { SyncPeer } from '../sync-peer.ts';
import { type HeardStarts, PcStarts } from './pc-starts.ts';
import type { Version } from './read-wire.ts';
import type { SyncSeen } from './sync-seen.ts';

/** Data is set back while the app is closed. Whoever tells of it more often than this would have all stamped anew for ever. */
const mostSetBacks = 20;

/** The stamps that this device makes, and what it says it holds of them. */
export class OwnStamps {
  /** By which PCs find out that the data of one was set back. */
  readonly pcStarts: PcStarts;
  readonly #restored: Restored;
  #setBacks = 0;
  #reserved?: { source: string; next: number; last: number };

  constructor(
    private readonly services: Pick<Services, 'db' | 'clock' | 'numbers'>,
    private readonly seen: SyncSeen,
  ) {
    this.#restored = new Restored(services.db);
    this.pcStarts = new PcStarts(services.db);
    // Before anything of this start takes a number.
    if (services.numbers.self()) this.pcStarts.begin(services.numbers.counter());
  }

  /** Others may still have versions that this device made and no longer knows. */
  get areIncomplete(): boolean {
    return this.#restored.isOpen;
  }

  next(): string {
    const reserved = this.#reserved;
    if (reserved && reserved.next <= reserved.last) return `${reserved.source}.${reserved.next++}`;
    const stamp = this.services.numbers.next();
    this.hold(stamp);
    return stamp;
  }

  /** Within a transaction: many stamps cost little more than one. */
  reserve(count: number, work: () => void): void {
    const { numbers } = this.services;
    const self = numbers.self();
    if (!self || count < 2) {
      work();
      return;
    }
    const [source, base] = [`${self.user}.${self.device}`, numbers.counter()];
    const last = base + count;
    numbers.atLeast(`${source}.${last}`);
    this.hold(`${source}.${last}`);
    this.#reserved = { source, next: base + 1, last };
    try {
      work();
    } finally {
      this.#reserved = undefined;
    }
  }

  /** This device made all stamps up to that one, and holds what they stand for. */
  hold(stamp: string): void {
    const device = this.services.numbers.self()?.device;
    if (device !== undefined && !this.#restored.isOpen) this.seen.note(device, stamp);
  }

  /**
   * Another PC holds more of this one's versions than it has made, or one that this PC doesn't know: its whole disk was set
   * back, say, and no restore noted it. What it has written since bears stamps that stand for something else there. Gives the
   * records that need new ones.
   */
  missed(vector: VersionVector, lately: readonly Version[], heard?: HeardStarts): Pick<SyncUnit, 'kind' | 'key'>[] {
    const { db, numbers, clock } = this.services;
    const self = numbers.self();
    const source = self && `${self.user}.${self.device}`;
    const counter = (source && vector[source]) || 0;
    if (!self || !source) return [];
    const [last, parting] = [numbers.counter(), heard && this.pcStarts.partingFrom(heard)];
    const isKnown = counter <= last && !lately.some((version) => this.#isUnknown(version, source));
    if ((isKnown && !parting) || ++this.#setBacks > mostSetBacks) return [];
    const others = Object.entries(this.seen.all()).filter(([device]) => Number(device) !== self.device);
    const from = parting ?? this.pcStarts.partingAt(Math.max(0, ...others.map(([, held]) => held[source] ?? 0)));
    this.#restored.open(clock.now());
    this.seen.lower(self.device, source, from.after);
    // A third PC may hold even more of what is gone here.
    numbers.atLeast(`${source}.${Math.max(counter, last, heard?.counted ?? 0) + leap()}`);
    this.pcStarts.goOn(from, last, numbers.counter());
    return db.all('SELECT kind, key FROM sync_units WHERE src = ? AND c > ?', [source, from.after]);
  }

  /** Whether other PCs may know another version by that stamp, which this one made before its data was set back. */
  isMadeTwice(stamp: string): boolean {
    const self = this.services.numbers.self();
    const isOwn = self !== undefined && stampSource(stamp) === `${self.user}.${self.device}`;
    return isOwn && this.pcStarts.isMadeTwice(counterOf(stamp));
  }

  /** Whether this device made that version and has an older one, or none though nothing has taken it along. */
  #isUnknown({ kind, key, v }: Version, source: string): boolean {
    if (this.#restored.isOpen || stampSource(v) !== source) return false;
    // Their keys are numbers: the other PC may still hold one under a number that has moved since.
    if (kind === 'users' || kind === 'devices') return false;
    const units = new SyncUnits(this.services.db);
    const here = units.get(kind, key);
    if (!here) return !units.mayBeLetGo(v);
    return stampSource(here.v) === source && counterOf(here.v) < counterOf(v);
  }

  /** That device has sent all it had. */
  heardAll({ id }: SyncPeer): void {
    const { numbers, clock } = this.services;
    const self = numbers.self();
    if (!self || !this.#restored.isOpen) return;
    const devices = numbers.devices();
    const pcs = devices.flatMap(({ n, kind, ref }) => (kind === 'pc' && n !== self.device ? ref : []));
    // A backup from before a PC joined doesn't know it yet, which may be the only one that has what came after.
    if (devices.every(({ n }) => n < givenBefore(this.services.db).device)) return;
    if (this.#restored.hear(id, pcs, clock.now())) this.hold(`${self.user}.${self.device}.${numbers.counter()}`);
  }
}

function counterOf(stamp: string): number {
  return parseStamp(stamp)?.counter ?? 0;
}
