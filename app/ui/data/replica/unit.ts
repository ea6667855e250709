import type { JsonObject } from '../../../../common/json.ts';
import { isUnitWire } from '../../../../common/records/read-sync-unit.ts';
import type { SyncUnitWire } from '../../../../common/records/sync-unit.ts';
import { mebibyte } from '../../../../common/sizes.ts';

/** A record as a PC sends it: the row of its table, or null for one that is gone. */
export type Unit = Pick<SyncUnitWire, 'k' | 'id' | 'v' | 'at'> & { s: JsonObject | null };

/** No record of the runtime comes near it. */
const maxStateChars = 4 * mebibyte;

export function readUnit(value: unknown): Unit | undefined {
  return isUnitWire(value) && /^[a-z_.-]{1,40}$/.test(value.k) ? value : undefined;
}

export function isHuge({ s }: Unit): boolean {
  return s !== null && JSON.stringify(s).length > maxStateChars;
}
