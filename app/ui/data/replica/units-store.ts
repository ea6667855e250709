import { fitsOnPhone } from '../../../../common/devices/phone-copy.ts';
import { errorText } from '../../../../common/errors.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../../common/json.ts';
import { isUnitWire, readVector } from '../../../../common/records/read-sync-unit.ts';
import { compareUnits, type SyncUnitWire, type VersionVector } from '../../../../common/records/sync-unit.ts';
import { SerialQueue } from '../../../../common/serial-queue.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { parseStamp, stampSource } from '../../../../common/stamps.ts';

const unitPrefix = 'unit:';
const seenKey = 'units.seen';
/** Older than any version that a PC sends. */
const outdated = { v: '0.0.1', at: 0 };
const maxUnitsAtOnce = 20_000;

/** No record of the runtime comes near it. */
const maxStateChars = 4 * mebibyte;

/** Without a value, an entry is removed. */
type Entries = [key: string, value: unknown][];

export interface UnitStorage {
  /** All whose keys begin so. */
  entries(prefix: string): Promise<Entries>;
  /** All or none. */
  write(entries: Entries): Promise<void>;
}

/** What became of a record; null once it has left the phone. */
export type Change = Pick<Unit, 'k' | 'id' | 's'>;

type Version = Pick<Unit, 'v' | 'at'> & { live: boolean };

/** The phone's copy of the company's records, which its PC keeps up to date. */
export class UnitsStore {
  /** Hears of every change, once it is stored. */
  onChange: (changes: Change[]) => void = () => {};

  readonly #queue = new SerialQueue();
  readonly #versions = new Map<string, Version>();
  #seen: VersionVector = {};
  /** How much its PC said with each record: a higher one says more. */
  #form = 1;
  #opened?: Promise<Unit[]>;
  /**
   * What could not be stored since the PC last asked what is held. Its claim comes with a later request, and must not
   * cover these, or they would never be sent again.
   */
  readonly #missing = new Map<string, string>();

  constructor(
    private readonly storage: UnitStorage,
    private readonly now: () => number = Date.now,
  ) {}

  /** Whether a PC has ever brought this phone up to date. */
  static async isFilled(storage: UnitStorage): Promise<boolean> {
    return (await storage.entries(seenKey)).length > 0;
  }

  /** Everything that is held, once; what has aged is dropped first. Changes from then on are told to `onChange`. */
  open(): Promise<Unit[]> {
    if (!this.#opened) {
      this.#opened = this.#queue.run(() => this.#read());
      this.#opened.catch(() => (this.#opened = undefined));
    }
    return this.#opened;
  }

  /** A PC that says more with a record than the one before it sends all once more. What is held stays until then. */
  have(params: unknown): Promise<{ seen: VersionVector; all: object }> {
    const { form } = asObject(params);
    return this.#whenOpen(async () => {
      this.#missing.clear();
      if (Number(form) > this.#form) {
        // Stored with the PC's claim: it begins anew if it is cut off before.
        this.#form = Number(form);
        this.#seen = {};
        for (const [key, version] of this.#versions) this.#versions.set(key, { ...version, ...outdated });
      }
      return { seen: this.#seen, all: {} };
    });
  }

  take(params: unknown) {
    return this.#whenOpen(() => this.#take(asObject(params)));
  }

  async forget(): Promise<void> {
    await this.#queue.run(async () => {
      this.#versions.clear();
      this.#seen = {};
      const stored = await this.storage.entries('unit');
      await this.storage.write(stored.map(([key]) => [key, undefined]));
    });
  }

  #whenOpen<Result>(job: () => Promise<Result>): Promise<Result> {
    const opened = this.open();
    return this.#queue.run(() => opened.then(job));
  }

  async #read(): Promise<Unit[]> {
    const [stored, [seen]] = await Promise.all([this.storage.entries(unitPrefix), this.storage.entries(seenKey)]);
    this.#seen = readVector(seen?.[1]);
    this.#form = asNumber(asObject(seen?.[1]).form) ?? 1;
    const units = stored.flatMap(([key, value]) => {
      const [k = '', ...id] = key.slice(unitPrefix.length).split('/');
      return readUnit({ ...asObject(value), k, id: id.join('/') }) ?? [];
    });
    const { kept, aged, changed } = letGo(units, this.now());
    const changes: Entries = [
      ...aged.map((unit): Entries[number] => [keyOf(unit), undefined]),
      ...[...changed].map(entryOf),
    ];
    // What is not stored now is done at the next start.
    if (changes.length > 0) await this.storage.write(changes).catch(() => {});
    for (const unit of kept) this.#versions.set(keyOf(unit), versionOf(unit));
    return kept.filter(({ s }) => s);
  }

  async #take({ units, seen }: { units?: unknown; seen?: unknown }) {
    const given: unknown[] = Array.isArray(units) ? units : [];
    const now = this.now();
    const taken = new Map<string, { unit: Unit; keeps: boolean }>();
    for (const unit of given.slice(0, maxUnitsAtOnce).flatMap((value) => readUnit(value) ?? [])) {
      const held = taken.get(keyOf(unit))?.unit ?? this.#versions.get(keyOf(unit));
      if (!held || compareUnits(held, unit) < 0)
        taken.set(keyOf(unit), { unit, keeps: fitsOnPhone(unit, now) && !isHuge(unit) });
    }
    // A claim over more than was looked at says nothing.
    const claimed = given.length > maxUnitsAtOnce ? {} : readVector(seen);
    const stored = await this.#store(taken, claimed);
    if (stored.why === undefined) return { seen: this.#seen };
    const failed = [...taken.values()].map(({ unit: { k, id } }) => ({ k, id, why: stored.why }));
    return { seen: this.#seen, failed };
  }

  async #store(taken: Map<string, { unit: Unit; keeps: boolean }>, claimed: VersionVector): Promise<{ why?: string }> {
    const missing = [...this.#missing].filter(([key]) => !taken.has(key)).map(([, stamp]) => stamp);
    const vector = raised(this.#seen, claimed, missing);
    const entries: Entries = [...taken].map(([key, { unit, keeps }]) => {
      return keeps ? entryOf(unit) : [key, undefined];
    });
    if (vector !== this.#seen) entries.push([seenKey, { ...vector, form: this.#form }]);
    try {
      if (entries.length > 0) await this.storage.write(entries);
    } catch (error) {
      for (const [key, { unit }] of taken) this.#missing.set(key, unit.v);
      return { why: errorText(error).slice(0, 120) };
    }
    this.#seen = vector;
    const changes: Change[] = [];
    for (const [key, { unit, keeps }] of taken) {
      const wasLive = this.#versions.get(key)?.live;
      this.#missing.delete(key);
      if (keeps) this.#versions.set(key, versionOf(unit));
      else this.#versions.delete(key);
      if (wasLive || (keeps && unit.s)) changes.push({ k: unit.k, id: unit.id, s: keeps ? unit.s : null });
    }
    if (changes.length > 0) this.#tell(changes);
    return {};
  }

  #tell(changes: Change[]): void {
    try {
      this.onChange(changes);
    } catch (error) {
      console.error('[units] a reader of the changes failed', error);
    }
  }
}

function keyOf({ k, id }: Pick<Unit, 'k' | 'id'>): string {
  return `${unitPrefix}${k}/${id}`;
}

function entryOf(unit: Unit): Entries[number] {
  const { v, at, s } = unit;
  return [keyOf(unit), { v, at, s }];
}

function versionOf({ v, at, s }: Unit): Version {
  return { v, at, live: s !== null };
}

/** The same vector when the claim adds nothing. It ends below whatever is missing. */
function raised(seen: VersionVector, claimed: VersionVector, missing: readonly string[]): VersionVector {
  const higher = Object.entries(claimed).flatMap(([source, count]): [string, number][] => {
    const gaps = missing.filter((stamp) => stampSource(stamp) === source);
    const reached = Math.min(count, ...gaps.map((stamp) => (parseStamp(stamp)?.counter ?? 1) - 1));
    return reached > (seen[source] ?? 0) ? [[source, reached]] : [];
  });
  return higher.length > 0 ? { ...seen, ...Object.fromEntries(higher) } : seen;
}

/**
 * Parts what the phone keeps from what has aged. A PC sends a chat's row when the chat changes, and not with each line: so
 * when the last line goes, the row notes when it was said. `changed` are such chats.
 */
function letGo(units: readonly Unit[], now: number): { kept: Unit[]; aged: Unit[]; changed: Set<Unit> } {
  const kept = units.filter((unit) => fitsOnPhone(unit, now));
  const aged = units.filter((unit) => !fitsOnPhone(unit, now));
  const chats = new Map(kept.flatMap((unit) => (unit.k === 'conversations' ? [[unit.id, unit]] : [])));
  const changed = new Set<Unit>();
  for (const { k, s } of aged) {
    const chat = k === 'messages' && !s?.silent ? chats.get(asText(s?.conversation_id)) : undefined;
    const saidAt = asNumber(s?.created_at) ?? 0;
    if (!chat?.s || saidAt <= (asNumber(chat.s.last_message_at) ?? 0)) continue;
    chat.s.last_message_at = saidAt;
    changed.add(chat);
  }
  return { kept, aged, changed };
}

/** A record as a PC sends it: the row of its table, or null for one that is gone. */
type Unit = Pick<SyncUnitWire, 'k' | 'id' | 'v' | 'at'> & { s: JsonObject | null };

function readUnit(value: unknown): Unit | undefined {
  return isUnitWire(value) && /^[a-z_.-]{1,40}$/.test(value.k) ? value : undefined;
}

function isHuge({ s }: Unit): boolean {
  return s !== null && JSON.stringify(s).length > maxStateChars;
}
