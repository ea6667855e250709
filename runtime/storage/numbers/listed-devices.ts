// Writes the entries of a peer's devices list into `devices`.
import { boolToInt, orNull } from '../../../common/columns.ts';
import type { DeviceEntry } from '../../../common/records/numbers.ts';
import { fromBase64Url, sha256Hex } from '../../../machine/encodings.ts';
import type { Database } from '../database.ts';
import { deviceRowBy } from './device-numbers.ts';

type Place = Pick<DeviceEntry, 'n' | 'user' | 'addedBy'> & { addedAt?: number };

export function rowOfListedDevice(db: Database, { key, ref }: DeviceEntry): ReturnType<typeof deviceRowBy> {
  return deviceRowBy(db, 'public_key', key) ?? deviceRowBy(db, 'id', ref);
}

/**
 * Says whether it inserted a row. A row that is here already only takes the numbers, and only when it has none. One
 * that was removed and paired again has several rows, each with its number.
 */
export function addListedDevice(db: Database, entry: DeviceEntry): boolean {
  const row = rowOfListedDevice(db, entry);
  if (row?.n === null) placeDevice(db, row.id, entry);
  if (row?.n === null || !entry.ref || deviceRowBy(db, 'id', entry.ref)) return false;
  const { ref, name, kind, key, addedAt } = entry;
  db.run(
    `INSERT INTO devices (id, name, kind, role, fingerprint, public_key, paired_at) VALUES (?, ?, ?, ?, ?, ?, ?)`,
    [
      ref,
      name,
      kind === 'web' ? 'browser' : kind,
      kind === 'pc' ? 'home' : 'client',
      sha256Hex(key ? fromBase64Url(key) : ref),
      key || null,
      addedAt,
    ],
  );
  updateListedDevice(db, ref, entry);
  return true;
}

/** A device that is removed here stays removed, whatever the entry says. */
export function updateListedDevice(db: Database, id: string, entry: DeviceEntry): void {
  placeDevice(db, id, entry);
  const sql = 'UPDATE devices SET name = ?, comm_only = ?, revoked_at = coalesce(?, revoked_at) WHERE id = ?';
  db.run(sql, [entry.name, boolToInt(entry.commOnly), orNull(entry.removedAt), id]);
}

export function placeDevice(db: Database, id: string, { n, user, addedBy, addedAt }: Place): void {
  const sql = 'UPDATE devices SET n = ?, user_n = ?, added_by = ?, added_at = coalesce(?, added_at) WHERE id = ?';
  db.run(sql, [n, user, orNull(addedBy), orNull(addedAt), id]);
}
