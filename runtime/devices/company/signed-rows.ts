import { isDeepStrictEqual } from 'node:util';
import { dropUndefined } from '../../../common/columns.ts';
import type { JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import { type DeviceRemoval, readRemoval, readSignedRow, type SignedDeviceRow } from './signed-formats.ts';

const ns = 'company';
const maxRows = 4;
const maxRemovals = 256;

/** What others have signed about this device, and the removals that every device must hear of. Newest first. */
export class SignedRows {
  /** Each was checked as it came, and is asked for at every call of another PC. */
  readonly #read = new Map<string, unknown[]>();

  constructor(
    private readonly services: Pick<Services, 'kv' | 'clock' | 'pcs'>,
    private readonly ownKey: string,
  ) {}

  get rows(): SignedDeviceRow[] {
    return this.#list('rows', readSignedRow);
  }

  get removals(): DeviceRemoval[] {
    return this.#list('removals', readRemoval);
  }

  isRemoved(key: string): boolean {
    return this.removals.some((removal) => removal.key === key);
  }

  /** At most one of each signer. Says whether it was news. */
  keepRow(row: SignedDeviceRow): boolean {
    if (row.device.key !== this.ownKey) return false;
    const stored = this.rows;
    // Those of a key that this device no longer has say nothing of it.
    const others = stored.filter(({ by, device }) => by !== row.by && device.key === this.ownKey);
    const rows = [row, ...others].slice(0, maxRows);
    if (isDeepStrictEqual(rows, stored)) return false;
    this.#save('rows', rows);
    return true;
  }

  keepRemoval(removal: DeviceRemoval): boolean {
    const stored = this.removals;
    const known = stored.find(({ key }) => key === removal.key);
    // One that came by way of an older PC does not say what stays.
    if (known && (known.kept || !removal.kept)) return false;
    const removals = [removal, ...stored.filter((other) => other !== known)];
    // A stolen laptop that removes made-up devices must not have it forgotten which real ones it had removed. Of none: the last.
    if (removals.length > maxRemovals) {
      const { store } = this.services.pcs;
      const isReal = ({ key }: DeviceRemoval) => store.withKey(key).some((id) => store.get(id)?.lastSeenAt);
      removals.splice(
        removals.findLastIndex((one) => !isReal(one)),
        1,
      );
    }
    this.#save('removals', removals);
    return true;
  }

  dropRemoval(key: string): void {
    this.#save(
      'removals',
      this.removals.filter((removal) => removal.key !== key),
    );
  }

  /** In the order in which they were made: the word of a CEO's device counts until it was itself removed. */
  removalsIn(payload: JsonObject): DeviceRemoval[] {
    const given = Array.isArray(payload.removed) ? payload.removed.slice(0, maxRemovals) : [];
    return given.flatMap((value) => readRemoval(value) ?? []).sort((a, b) => a.at - b.at);
  }

  rowsIn(payload: JsonObject, signer: string): SignedDeviceRow[] {
    const given = Array.isArray(payload.rows) ? payload.rows.slice(0, maxRows) : [];
    return given.flatMap((value) => readSignedRow(value) ?? []).filter(({ by }) => by === signer);
  }

  #list<T>(key: string, read: (value: unknown) => T | undefined): T[] {
    const known = this.#read.get(key) as T[] | undefined;
    if (known) return known;
    const stored = this.services.kv.get(ns, key);
    const rows = Array.isArray(stored) ? stored.flatMap((value) => read(value) ?? []) : [];
    this.#read.set(key, rows);
    return rows;
  }

  /** What is saved was checked: to read it anew for each of many removals would hold up all else for long. */
  #save(key: string, value: unknown[]): void {
    const { kv, clock } = this.services;
    const entries = value.map((entry) => dropUndefined(entry as JsonObject));
    kv.set(ns, key, entries, clock.now());
    this.#read.set(key, value);
  }
}
