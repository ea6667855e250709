import {
  boolToInt,
  dropUndefined,
  type EachField,
  jsonObject,
  orNull,
  type Row,
  toJson,
} from '../../../common/columns.ts';
import type { DeviceStatus } from '../../../common/devices/device-status.ts';
import type { JsonObject } from '../../../common/json.ts';
import {
  type Device,
  type DeviceKind,
  deviceFromRow,
  isOtherPc,
  type PcRelation,
} from '../../../common/records/device.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import type { Database, SqlParams, SqlValue } from '../database.ts';
import { numberDevice } from '../numbers/number-device.ts';
import { announceNumber } from '../numbers/registration.ts';
import { ReadOnce } from '../read-once.ts';

/** Of what stays online, a record that was read says "seen now", which is no time to keep. */
const upsertDevice = `
  INSERT INTO devices (id, name, kind, role, fingerprint, public_key, addresses, caps, status, self,
    paired_at, last_seen_at, revoked_at, allow)
  VALUES (:id, :name, :kind, :role, :fingerprint, :publicKey, :addresses, :caps, :status, :self,
    :pairedAt, :lastSeenAt, :revokedAt, :allow)
  ON CONFLICT (id) DO UPDATE SET name = :name, kind = :kind, role = :role, fingerprint = :fingerprint,
    public_key = :publicKey, addresses = :addresses, caps = :caps, status = :status, self = :self,
    paired_at = :pairedAt, revoked_at = :revokedAt, allow = :allow,
    last_seen_at = iif(status = 'online' AND :status = 'online', last_seen_at, :lastSeenAt)`;

/** `allow` holds the relation. */
type Written = Exclude<keyof Device, 'n' | 'user' | 'addedBy' | 'commOnly' | keyof PcRelation> | 'allow';

/** Whoever lists phones says that colleagues' are meant, too. Those of one person are `pcs.phonesOf`. */
type DeviceChoice = { includeRevoked?: boolean } & (
  | { kinds?: Exclude<DeviceKind, 'phone'>[] }
  | { kinds: DeviceKind[]; whose: 'everybody' }
);

const otherPcs = `
  SELECT 1 FROM devices
  WHERE kind = 'pc' AND self = 0 AND revoked_at IS NULL AND status NOT IN ('revoked', 'pairing')`;

/** Every device the company knows, this PC among them. A removed device keeps its row, with `revokedAt`. */
export class DeviceStore {
  /** All devices are read for each of many questions. */
  readonly #read: ReadOnce;

  constructor(
    private readonly db: Database,
    private readonly clock: Clock = systemClock,
  ) {
    this.#read = new ReadOnce(db);
  }

  get(id: string): Device | undefined {
    return this.#read.get(`id ${id}`, () => this.#one('SELECT * FROM devices WHERE id = ?', [id]));
  }

  self(): Device | undefined {
    return this.#read.get('self', () => this.#one('SELECT * FROM devices WHERE self = 1'));
  }

  byFingerprint(fingerprint: string): Device | undefined {
    return this.#one('SELECT * FROM devices WHERE fingerprint = ? AND revoked_at IS NULL', [fingerprint]);
  }

  /** The ids of its rows: a device that was removed and paired again has two. */
  withKey(publicKey: string): string[] {
    if (publicKey === '') return [];
    return this.db.all<{ id: string }>('SELECT id FROM devices WHERE public_key = ?', [publicKey]).map(({ id }) => id);
  }

  list({ includeRevoked, kinds }: DeviceChoice = {}): Device[] {
    const isWanted = (kind: DeviceKind) => !kinds || (kinds as DeviceKind[]).includes(kind);
    const read = () => this.db.all('SELECT * FROM devices ORDER BY self DESC, name').map((row) => this.#current(row));
    return this.#read
      .get('all', read)
      .filter(({ kind, revokedAt }) => (includeRevoked || revokedAt === undefined) && isWanted(kind));
  }

  /** Whether there is another PC in the company. */
  hasOtherPc(): boolean {
    return this.db.get(`${otherPcs} LIMIT 1`) !== undefined;
  }

  /** Whether one is that of the company which this PC's person works for. */
  hasEmployer(): boolean {
    const sql = `${otherPcs} AND json_valid(allow) AND allow ->> 'joinedAs' = 'employee'
      AND coalesce(allow ->> 'personId', '') = '' LIMIT 1`;
    return this.#read.get('has employer', () => this.db.get(sql) !== undefined);
  }

  /** Never writes the record's numbers: a row without one is given the next. */
  upsert(device: Device): Device {
    const { id, name, kind, role, fingerprint, status, user, personId } = device;
    return this.db.tx(() => {
      this.db.run(upsertDevice, {
        id,
        name,
        kind,
        role,
        fingerprint,
        status,
        publicKey: device.publicKey || null,
        addresses: toJson(device.addresses),
        caps: toJson(device.caps),
        self: boolToInt(device.self),
        pairedAt: orNull(device.pairedAt),
        lastSeenAt: orNull(device.lastSeenAt),
        revokedAt: orNull(device.revokedAt),
        allow: toJson(this.#allowOf(device)),
      } satisfies Record<Written, SqlValue>);
      if (device.n === undefined && device.revokedAt === undefined) {
        const at = device.pairedAt ?? device.lastSeenAt ?? this.clock.now();
        numberDevice(this.db, id, { user, personId, colleague: device.joinedAs === 'colleague', at });
      }
      return this.get(id) ?? device;
    });
  }

  patch(id: string, fields: Partial<Device>): Device | undefined {
    const stored = this.get(id);
    return stored && this.upsert({ ...stored, ...fields, id });
  }

  seen(id: string, status: DeviceStatus, at: number): Device | undefined {
    this.db.run(
      "UPDATE devices SET status = ?, last_seen_at = ? WHERE id = ? AND revoked_at IS NULL AND status <> 'revoked'",
      [status, at, id],
    );
    return this.get(id);
  }

  /** For a runtime that is killed and sees none of them go: until then, all that are there have answered. */
  noteThere(at: number): void {
    this.db.run("UPDATE devices SET last_seen_at = :at WHERE status = 'online' AND last_seen_at < :at", { at });
  }

  /** It was there until `at`. Without that, nobody saw when it went. Says whether it is news. */
  left(id: string, at?: number): boolean {
    const { changes } = this.db.run(
      `UPDATE devices SET status = 'offline', last_seen_at = iif(:at > coalesce(last_seen_at, 0), :at, last_seen_at)
       WHERE id = :id AND revoked_at IS NULL AND status = 'online'`,
      { id, at: orNull(at) },
    );
    return changes > 0;
  }

  /** For a device that never took part. Any other keeps its row. */
  forget(id: string): void {
    const n = this.get(id)?.n;
    this.db.run('DELETE FROM devices WHERE id = ? AND self = 0', [id]);
    if (n !== undefined) announceNumber(this.db, 'devices', n);
  }

  /**
   * Only another PC's record carries its relation, so only there does an absent field clear the stored one.
   * A phone or browser must keep its person, or that person could no longer list or revoke it.
   */
  #allowOf(device: Device): JsonObject {
    const stored = jsonObject<JsonObject>(this.db.get('SELECT allow FROM devices WHERE id = ?', [device.id])?.allow);
    const relation: EachField<PcRelation> = {
      personId: device.personId || undefined,
      joinedAs: device.joinedAs,
      away: device.away,
    };
    return { ...stored, ...(isOtherPc(device) ? relation : dropUndefined(relation)) };
  }

  #one(sql: string, params?: SqlParams): Device | undefined {
    const row = this.db.get(sql, params);
    return row && this.#current(row);
  }

  /** What is there is seen now, however long ago it came. */
  #current(row: Row): Device {
    const device = deviceFromRow(row);
    return device.status === 'online' ? { ...device, lastSeenAt: this.clock.now() } : device;
  }
}
