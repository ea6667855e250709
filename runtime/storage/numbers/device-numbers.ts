// The numbering columns of `devices`.

import { boolToInt, eachField, intToBool, numberOrUndefined, orNull, type Row } from '../../../common/columns.ts';
import type { DeviceEntry, OwnNumbers } from '../../../common/records/numbers.ts';
import { unturned } from '../../../common/text/unturned.ts';
import type { Database } from '../database.ts';
import { givenBefore } from './given-before.ts';
import { nextAfter, topIn } from './next-number.ts';
import { ceoNumber } from './user-rows.ts';

// An employer's PC has its number in the employer's company: it comes only with that PC's lists.
const awaitsNumber = `n IS NULL AND revoked_at IS NULL
  AND iif(json_valid(allow), allow ->> 'joinedAs', NULL) IS NOT 'employee'`;

export function ownNumbers(db: Database): OwnNumbers | undefined {
  return db.get<OwnNumbers>(
    'SELECT user_n AS user, n AS device FROM devices WHERE self = 1 AND n IS NOT NULL AND user_n IS NOT NULL',
  );
}

/** Removed devices included. */
export function deviceEntries(db: Database): DeviceEntry[] {
  return db.all('SELECT * FROM devices WHERE n IS NOT NULL ORDER BY n').map((row) => entryFromRow(db, row));
}

/** By public key, the row that counts last. */
export function deviceNumbersByKey(db: Database): [string, number][] {
  const sql = `SELECT public_key AS key, n FROM devices WHERE public_key <> '' ORDER BY revoked_at IS NULL, rowid DESC`;
  return db.all<{ key: string; n: number }>(sql).map(({ key, n }) => [key, n]);
}

export function hasOtherDevice(db: Database): boolean {
  return db.get('SELECT 1 FROM devices WHERE n IS NOT NULL AND self = 0 AND revoked_at IS NULL LIMIT 1') !== undefined;
}

export function deviceEntryBy(db: Database, column: LookupColumn, value: string | number): DeviceEntry | undefined {
  const row = deviceRowBy(db, column, value);
  return row && row.n !== null ? entryFromRow(db, row) : undefined;
}

type LookupColumn = 'id' | 'n' | 'public_key';

/** A device that was removed and paired again has two rows with one key: the live one counts. */
export function deviceRowBy(
  db: Database,
  column: LookupColumn,
  value: string | number,
): (Row & { id: string; n: number | null }) | undefined {
  if (value === '') return undefined;
  return db.get(`SELECT * FROM devices WHERE ${column} = ? ORDER BY revoked_at IS NOT NULL LIMIT 1`, [value]);
}

export function devicesAwaitingNumber(db: Database): Row[] {
  return db.all(`SELECT * FROM devices WHERE ${awaitsNumber} ORDER BY id`);
}

export function highestDeviceNumber(db: Database): number {
  return Math.max(topIn(db, 'devices'), givenBefore(db).device);
}

/** The number it gave; nothing when the row has one already or may not have one. */
export function giveDeviceNumber(
  db: Database,
  id: string,
  { user, addedAt, addedBy }: Pick<DeviceEntry, 'user' | 'addedAt' | 'addedBy'>,
): number | undefined {
  const n = nextAfter(highestDeviceNumber(db), (taken) => deviceRowBy(db, 'n', taken) !== undefined);
  const sql = `UPDATE devices SET n = ?, user_n = ?, added_at = ?, added_by = ? WHERE id = ? AND ${awaitsNumber}`;
  return db.run(sql, [n, user, addedAt, orNull(addedBy), id]).changes > 0 ? n : undefined;
}

/** Says whether it changed. */
export function writeCommOnly(db: Database, n: number, on: boolean): boolean {
  const sql = 'UPDATE devices SET comm_only = :on WHERE n = :n AND comm_only <> :on';
  return db.run(sql, { n, on: boolToInt(on) }).changes > 0;
}

export function writeAddedBy(db: Database, n: number, by: number | undefined): boolean {
  return (
    db.run('UPDATE devices SET added_by = :by WHERE n = :n AND added_by IS NOT :by', { n, by: orNull(by) }).changes > 0
  );
}

function entryFromRow(db: Database, row: Row): DeviceEntry {
  return eachField<DeviceEntry>({
    n: Number(row.n),
    user: Number(row.user_n ?? ceoNumber(db)),
    kind: row.kind === 'pc' || row.kind === 'phone' ? row.kind : 'web',
    name: unturned(row.name),
    key: String(row.public_key ?? ''),
    commOnly: intToBool(row.comm_only),
    addedBy: numberOrUndefined(row.added_by),
    addedAt: Number(row.added_at ?? row.paired_at ?? 0),
    removedAt: numberOrUndefined(row.revoked_at),
    ref: String(row.id),
  });
}
