import { isDeepStrictEqual } from 'node:util';
import type { KvStore } from '../../../storage/kv-store.ts';
import type { FileFacts } from './disk.ts';
import type { FileVersion } from './file-version.ts';

/** What this PC knows of one mirrored path. */
export interface MirrorEntry {
  /** The version that stands here. One without content was removed. */
  here?: FileVersion;
  /** The file as it stood when that was settled. Without them, its bytes have to be read again. */
  facts?: FileFacts;
  /** A version of another PC that cannot take its place yet. */
  waits?: FileVersion;
  /** The person doesn't want it on this PC. */
  isRefused?: true;
}

/** In the database, each under its prefix and path, so that ids in them follow when they move. */
export class MirrorEntries {
  constructor(
    private readonly kv: KvStore,
    private readonly namespace: string,
    private readonly prefix = '',
  ) {}

  get(path: string): MirrorEntry | undefined {
    return this.kv.get(this.namespace, this.prefix + path);
  }

  /** As the other PCs are told of it. */
  version(path: string): FileVersion | undefined {
    const entry = this.get(path);
    return entry?.waits ?? entry?.here;
  }

  /** Says whether nothing has changed there since it was read. */
  isStill(path: string, entry: MirrorEntry | undefined): boolean {
    return isDeepStrictEqual(this.get(path), entry);
  }

  put(path: string, entry: MirrorEntry): void {
    this.kv.set(this.namespace, this.prefix + path, entry, 0);
  }

  /** What `work` puts and deletes, in one transaction. */
  together<Result>(work: () => Result): Result {
    return this.kv.together(work);
  }

  delete(path: string): void {
    this.kv.delete(this.namespace, this.prefix + path);
  }

  all(): [path: string, entry: MirrorEntry][] {
    const entries = this.kv.list<MirrorEntry>(this.namespace, this.prefix);
    return entries.map(({ key, value }) => [key.slice(this.prefix.length), value ?? {}]);
  }

  /** The paths of which the other PCs are told that a file stands there. */
  standing(): string[] {
    return this.all().flatMap(([path, { here, waits }]) => ((waits ?? here)?.sha ? [path] : []));
  }

  /** Of the path and all below it; of everything without one. */
  paths(below = ''): string[] {
    const keys = this.kv.keys(this.namespace, this.prefix + below).map((key) => key.slice(this.prefix.length));
    return below ? keys.filter((path) => path === below || path.startsWith(`${below}/`)) : keys;
  }

  /** The folder is another one now: nothing that is missing there was removed. */
  startOver(below = ''): void {
    for (const path of this.paths(below)) {
      const version = this.version(path);
      if (version) this.put(path, { waits: version });
    }
  }

  clear(): void {
    this.kv.deletePrefix(this.namespace, this.prefix);
  }
}
