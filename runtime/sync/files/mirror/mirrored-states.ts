import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { Arrival, OutsideKind, ReportChange, Written } from '../../kinds/sync-kind.ts';
import type { SyncRecords } from '../../records/sync-records.ts';
import { addEdit, type FileVersion, readVersion } from './file-version.ts';
import type { Mirror } from './mirror.ts';

/** A file as a record of company sync. */
export function stateOf({ sha, size, mtime, vv, by, run, asked }: FileVersion): JsonObject {
  return dropUndefined({ sha, size, mtime, vv, by, run, asked });
}

export function isRemoval({ sha }: JsonObject): boolean {
  return sha === '';
}

/**
 * Takes a record of another PC. One with an older version doesn't say which edits it had seen: it is taken to have seen what
 * it was sent last. `isHeld`: nothing may change here for now.
 */
export async function takeState(
  mirror: Mirror,
  path: string,
  state: JsonObject,
  { from, at }: Arrival,
  isHeld = false,
): Promise<Written> {
  const { tree } = mirror;
  const read = tree.carries(path) ? readVersion(state, tree.maxBytes) : undefined;
  if (!read) throw new Error('no file of this folder');
  const { isOld, ...version } = read;
  if (isOld) {
    const seen = tree.entries.version(path)?.vv ?? {};
    Object.assign(version, { by: from.device, mtime: at, vv: addEdit(seen, from.device, at) });
  }
  return isHeld ? mirror.letWait(path, version) : mirror.take(path, version, from.id);
}

/** Tells the other PCs of the record's state, unless they know. */
export function tellState(
  records: Pick<SyncRecords, 'units' | 'hash'>,
  kind: OutsideKind,
  key: string,
  state: JsonObject | undefined,
  report: ReportChange,
): void {
  const unit = records.units.get(kind.name, key);
  const isGone = !state || isRemoval(state);
  const isTold = unit ? state && unit.gone === isGone && unit.h === records.hash(kind, state) : isGone;
  if (!isTold) report(kind.name, key);
}
