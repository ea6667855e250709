import { lstatSync, mkdirSync } from 'node:fs';
import { isAbsolute, join, relative } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorText } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { pathKey, pathParts } from '../../../machine/files/path-keys.ts';
import { isMissingFile } from '../../../machine/files/read-text-file.ts';
import type { OwnWrites } from '../../../machine/files/write-file-atomic.ts';
import { guarded, type Log } from '../../../machine/log/log.ts';
import { isNeverWatched } from '../data-entries.ts';
import { isRejectedFile } from '../text-files/rejected-file.ts';
import { type PendingChange, PendingChanges } from './pending-changes.ts';
import { type FolderWatch, type WatchFolder, watchesTreesNatively, watchFolder } from './watch-folder.ts';

const maxMarks = 1000;
const maxMarkedBytes = 4 * mebibyte;

export interface WatcherOptions {
  root: string;
  clock: Clock;
  log: Log;
  platform?: NodeJS.Platform;
  /** One watch for the whole data folder, instead of one for its top and one for each owned folder. */
  recursive?: boolean;
  /** `false` switches watching off. */
  watch?: WatchFolder | false;
  rearmMs?: number;
  debounceMs?: number;
  maxWaitMs?: number;
}

/** The path below the entry that changed. None, or an empty one: anything in the entry may have changed. */
interface EntryChange {
  parts?: string[];
}

interface Owner {
  name: string;
  run(change: EntryChange): void;
  folderWatch?: FolderWatch;
}

type Tap = (entry: string, parts?: string[]) => void;

/** Hands each outside edit in the data folder to the one service that owns its top-level entry. */
export class DataFolderWatcher implements OwnWrites {
  readonly #options: Required<WatcherOptions>;
  readonly #owners = new Map<string, Owner>();
  readonly #taps = new Set<Tap>();
  readonly #writeListeners = new Set<(path: string) => void>();
  readonly #marks = new OwnWriteMarks();
  readonly #pending: PendingChanges;
  #rootWatch: FolderWatch | undefined;
  #started = false;
  #retryAt = 0;

  constructor(options: WatcherOptions) {
    const { platform = process.platform, recursive = watchesTreesNatively(platform), watch = watchFolder } = options;
    const { rearmMs = 60_000, debounceMs = 300, maxWaitMs = 5000 } = options;
    this.#options = { ...options, platform, recursive, watch, rearmMs, debounceMs, maxWaitMs };
    this.#pending = new PendingChanges(debounceMs, maxWaitMs, (change) => this.#deliver(change));
  }

  register(entry: string, run: Owner['run']): () => void {
    if (/^\.{0,2}$|[\\/]/.test(entry)) throw new Error(`Not an entry of the data folder: ${entry}`);
    if (isNeverWatched(entry, this.#options.platform)) {
      throw new Error(`An app-managed entry is never watched: ${entry}`);
    }
    const segment = this.#key(entry);
    if (this.#owners.has(segment)) throw new Error(`The data folder entry ${entry} already has an owner.`);
    const owner: Owner = { name: entry, run };
    this.#owners.set(segment, owner);
    this.#watchEntry(owner);
    return () => {
      if (this.#owners.get(segment) !== owner) return;
      this.#owners.delete(segment);
      owner.folderWatch?.close();
      this.#pending.drop(segment);
    };
  }

  /** Hears of every change in an owned entry, the app's own writes too. */
  tap(observer: Tap): () => void {
    this.#taps.add(observer);
    return () => void this.#taps.delete(observer);
  }

  /** Hears of the app's own writes in the folder at once, within the call that makes them. */
  onWrite(listener: (path: string) => void): () => void {
    this.#writeListeners.add(listener);
    return () => void this.#writeListeners.delete(listener);
  }

  /** Says whether the folder is watched. */
  start(): boolean {
    this.#started = true;
    if (this.#rootWatch || this.#arm()) return true;
    this.#retryLater();
    return false;
  }

  /** Brings a watcher back that has stopped, at most once in `rearmMs`. */
  ensure(): void {
    const { root, clock, log, watch } = this.#options;
    if (!this.#started || this.#rootWatch || !watch || clock.now() < this.#retryAt) return;
    this.#retryLater();
    try {
      mkdirSync(root, { recursive: true, mode: 0o700 });
    } catch {
      return;
    }
    if (!this.#arm()) return;
    log.info('data folder watcher armed again');
    this.#queueEverything();
  }

  /** Whether changes inside the entry's folder are heard now. */
  watches(entry: string): boolean {
    const { recursive, root } = this.#options;
    if (!recursive) return this.#owners.get(this.#key(entry))?.folderWatch !== undefined;
    // No watch looks behind a link.
    return (
      this.#rootWatch !== undefined && lstatSync(join(root, entry), { throwIfNoEntry: false })?.isDirectory() === true
    );
  }

  /** Hands the entry's changes to its owner now, without waiting for their files to be quiet. */
  flush(entry: string): Promise<void> {
    return this.#pending.flush(this.#key(entry));
  }

  wrote(path: string, text?: string): void {
    const below = relative(this.#options.root, path);
    const parts = pathParts(below);
    if (parts.length > 0 && parts[0] !== '..' && !isAbsolute(below)) {
      this.#marks.set(this.#key(...parts), text);
      for (const listener of this.#writeListeners) attempt(() => listener(parts.join('/')));
    }
    this.ensure();
  }

  stop(): void {
    this.#started = false;
    this.#pending.drop();
    this.#marks.clear();
    this.#closeWatches();
  }

  #arm(): boolean {
    const { root, recursive, log } = this.#options;
    this.#rootWatch = guarded(log, 'data folder not watched', () =>
      this.#open(root, recursive, (path) => this.#notice(path)),
    );
    for (const owner of this.#owners.values()) this.#watchEntry(owner);
    return this.#rootWatch !== undefined;
  }

  #watchEntry(owner: Owner): void {
    const { root, recursive, log } = this.#options;
    if (recursive || !this.#rootWatch) return;
    owner.folderWatch?.close();
    const folder = join(root, owner.name);
    const open = () =>
      lstatSync(folder, { throwIfNoEntry: false })?.isDirectory()
        ? this.#open(folder, true, (path) => this.#notice(path && `${owner.name}/${path}`))
        : undefined;
    owner.folderWatch = guarded(log, 'data folder entry not watched', open, { entry: owner.name });
  }

  /** A watch that was closed is not heard any more, whatever it still reports. */
  #open(folder: string, recursive: boolean, notice: (path?: string) => void): FolderWatch | undefined {
    if (!this.#options.watch) return undefined;
    let isOpen = true;
    const watch = this.#options.watch(folder, recursive, {
      notice: (path) => isOpen && notice(path),
      error: (error) => isOpen && this.#fail(error),
    });
    return {
      close() {
        isOpen = false;
        watch.close();
      },
    };
  }

  #fail(error: unknown): void {
    this.#options.log.warn('data folder watcher stopped', { error: errorText(error) });
    this.#closeWatches();
    this.#retryLater();
  }

  #closeWatches(): void {
    this.#rootWatch?.close();
    this.#rootWatch = undefined;
    for (const owner of this.#owners.values()) {
      owner.folderWatch?.close();
      owner.folderWatch = undefined;
    }
  }

  #retryLater(): void {
    this.#retryAt = this.#options.clock.now() + this.#options.rearmMs;
  }

  #notice(path: string | undefined): void {
    const [entry, ...parts] = pathParts(path ?? '');
    if (entry === undefined) {
      this.#queueEverything();
      return;
    }
    const segment = this.#key(entry);
    const owner = this.#owners.get(segment);
    if (!owner) return;
    // The entry's folder may have been created or replaced.
    if (parts.length === 0) this.#watchEntry(owner);
    const name = parts.at(-1) ?? entry;
    if (name.endsWith('.tmp') || isRejectedFile(name)) return;
    this.#pending.add({ key: this.#key(entry, ...parts), segment, parts });
  }

  #queueEverything(): void {
    for (const segment of this.#owners.keys()) this.#pending.add({ key: `${segment}\0`, segment });
  }

  #deliver({ key, segment, parts }: PendingChange): void {
    const owner = this.#owners.get(segment);
    if (!owner) return;
    for (const tap of this.#taps) {
      try {
        tap(owner.name, parts);
      } catch {
        // An observer's failure must not keep the change from its owner.
      }
    }
    const { root, log } = this.#options;
    if (parts && this.#marks.holds(key, join(root, owner.name, ...parts))) return;
    guarded(log, 'data folder change not applied', () => owner.run(parts ? { parts } : {}), { entry: owner.name });
  }

  #key(...parts: string[]): string {
    return pathKey(parts.join('/'), this.#options.platform);
  }
}

type Mark = { size: number; hash: string } | 'deleted';

/** What the app last wrote where. A change that left exactly that content is the echo of its own write. */
class OwnWriteMarks {
  readonly #marks = new Map<string, Mark>();

  /** Without a text: the app deleted the file. */
  set(key: string, text: string | undefined): void {
    this.#marks.delete(key);
    const size = Buffer.byteLength(text ?? '');
    if (size > maxMarkedBytes) return;
    this.#marks.set(key, text === undefined ? 'deleted' : { size, hash: sha256Hex(text) });
    for (const oldest of this.#marks.keys()) {
      if (this.#marks.size <= maxMarks) break;
      this.#marks.delete(oldest);
    }
  }

  /** A mark that holds stays, for one write causes several notices. */
  holds(key: string, path: string): boolean {
    const mark = this.#marks.get(key);
    if (mark && matches(mark, path)) return true;
    this.#marks.delete(key);
    return false;
  }

  clear(): void {
    this.#marks.clear();
  }
}

function matches(mark: Mark, path: string): boolean {
  try {
    const status = lstatSync(path);
    return (
      mark !== 'deleted' && status.isFile() && status.size === mark.size && sha256Hex(readFileSync(path)) === mark.hash
    );
  } catch (error) {
    return mark === 'deleted' && isMissingFile(error);
  }
}
