import { eachField } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { Arrival, HowWritten, OutsideKind } from '../../kinds/sync-kind.ts';
import type { SyncRecords } from '../../records/sync-records.ts';
import { addEdit, type FileVersion, readVersion } from './file-version.ts';
import type { Mirror } from './mirror.ts';

/** A file as a record of company sync. */
export function stateOf({ sha, size, mtime, vv, by, run, asked, lines }: FileVersion): JsonObject {
  return { ...eachField<FileVersion>({ sha, size, mtime, vv, by, run, asked, lines, seenHere: undefined }) };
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
): Promise<HowWritten> {
  const { tree } = mirror;
  const read = tree.carries(path) ? readVersion(state, tree.maxBytes, mirror.host.now()) : undefined;
  if (!read) throw new Error('no file of this folder');
  const { isOld, ...version } = read;
  if (isOld) {
    const seen = tree.entries.version(path)?.vv ?? {};
    Object.assign(version, { by: from.device, mtime: at, vv: addEdit(seen, from.device, at) });
  }
  return isHeld ? mirror.letWait(path, version) : mirror.take(path, version, from.id);
}

/** Tells the other PCs of files whose records have changed. */
export class Telling {
  #refreshes = 0;

  constructor(
    private readonly kind: OutsideKind,
    private readonly records: () => Pick<SyncRecords, 'units' | 'hash' | 'changed'>,
  ) {}

  /** What is new by then gets its first stamp afterwards. Each device that comes into reach has a refresh of its own. */
  async whileRefreshing(look: () => Promise<void>): Promise<void> {
    this.#refreshes++;
    try {
      await look();
    } finally {
      this.#refreshes--;
    }
  }

  /** Unless they know. */
  tell(key: string, state: JsonObject | undefined): void {
    const records = this.records();
    const unit = records.units.get(this.kind.name, key);
    const isGone = !state || isRemoval(state);
    const isTold = unit ? state && unit.gone === isGone && unit.h === records.hash(this.kind, state) : isGone;
    if (!isTold) this.changed(key);
  }

  changed(key: string): void {
    const records = this.records();
    if (this.#refreshes === 0 || records.units.get(this.kind.name, key)) records.changed(this.kind.name, key);
  }
}
