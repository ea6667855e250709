import { asText, type JsonObject } from '../../../common/json.ts';
import type { Database } from '../../storage/database.ts';
import { deviceRowBy } from '../../storage/numbers/device-numbers.ts';
import { userNumberOf, userRow } from '../../storage/numbers/user-rows.ts';

/**
 * The other device has somebody else under that number. Nothing more may be taken from it, for the ids it uses would name
 * other records here: both exchange their lists first.
 */
export class NumbersDiffer extends Error {}

/** Whoever an entry of another device's lists names must have the same number here, or no other one. */
export function refuseOtherNumber(db: Database, list: 'users' | 'devices', entry: JsonObject): void {
  const differs = list === 'users' ? userDiffers(db, entry) : deviceDiffers(db, entry);
  if (differs) throw new NumbersDiffer(`the numbers differ yet: ${list} ${entry.n} is not ${entry.ref} here`);
}

function userDiffers(db: Database, { n, ref }: JsonObject): boolean {
  const held = userRow(db, Number(n));
  return held ? held.ref !== ref : userNumberOf(db, asText(ref)) !== undefined;
}

function deviceDiffers(db: Database, { n, ref, key, removedAt }: JsonObject): boolean {
  const held = deviceRowBy(db, 'n', Number(n));
  if (held) return held.id !== ref && (!key || held.public_key !== key);
  // A device that was removed and paired again has a number of each time.
  const twin = removedAt === undefined ? deviceRowBy(db, 'public_key', asText(key)) : undefined;
  const named = deviceRowBy(db, 'id', asText(ref));
  return (
    (named !== undefined && named.n !== null) || (twin !== undefined && twin.n !== null && twin.revoked_at === null)
  );
}
