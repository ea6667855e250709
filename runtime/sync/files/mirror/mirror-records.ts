import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import type { Arrival, OutsideKind, ReportChange, Written } from '../../kinds/sync-kind.ts';
import type { SyncRecords } from '../../records/sync-records.ts';
import { addEdit, type FileVersion, readVersion } from './file-version.ts';
import type { Mirror } from './mirror.ts';
import type { MirroredTree } from './mirrored-tree.ts';

interface Shared {
  /** Stands before the path in a record's key. */
  prefix: string;
  /** What else each state says. */
  also?: JsonObject;
}

/** The files of one mirrored tree as records of company sync. */
export class MirrorRecords {
  constructor(
    readonly tree: MirroredTree,
    readonly mirror: Mirror,
    private readonly shared: Shared,
  ) {}

  keys(): string[] {
    const paths = this.tree.entries.paths().filter((path) => this.mirror.version(path)?.sha);
    return paths.map((path) => this.shared.prefix + path);
  }

  state(path: string): JsonObject | undefined {
    const version = this.mirror.version(path);
    return version && { ...stateOf(version), ...this.shared.also };
  }

  /** A PC with an older version doesn't say which edits it had seen: it is taken to have seen what it was sent last. */
  async write(path: string, state: JsonObject, { from, at }: Arrival): Promise<Written> {
    const read = this.tree.carries(path) ? readVersion(state, this.tree.maxBytes) : undefined;
    if (!read) throw new Error('no file of this folder');
    const { isOld, ...version } = read;
    if (isOld) {
      const seen = this.mirror.version(path)?.vv ?? {};
      Object.assign(version, { by: from.device, mtime: at, vv: addEdit(seen, from.device, at) });
    }
    return this.mirror.take(path, version, from.id);
  }

  /** Tells the other PCs of what stands there, unless they know. */
  tell(path: string, kind: OutsideKind, records: Pick<SyncRecords, 'units' | 'hash'>, report: ReportChange): void {
    const [key, state] = [this.shared.prefix + path, this.state(path)];
    const unit = records.units.get(kind.name, key);
    const isGone = !state || isRemoval(state);
    const isTold = unit ? state && unit.gone === isGone && unit.h === records.hash(kind, state) : isGone;
    if (!isTold) report(kind.name, key, isGone);
  }

  /** Every PC holds the removal. */
  forget(path: string): void {
    if (this.mirror.version(path)?.sha === '') this.tree.entries.delete(path);
  }
}

export function isRemoval({ sha }: JsonObject): boolean {
  return sha === '';
}

/** A file that was only touched is no other one. */
export function contentOf({ sha, size, vv, run, home }: JsonObject): JsonObject {
  return dropUndefined({ sha, size, vv, run, home });
}

function stateOf({ sha, size, mtime, vv, by, run, asked }: FileVersion): JsonObject {
  return dropUndefined({ sha, size, mtime, vv, by, run, asked });
}
