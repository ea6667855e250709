import { existsSync, lstatSync, readdirSync, watch } from 'node:fs';
import { basename, join } from 'node:path';
import { systemErrorCode } from '../../../common/errors.ts';
import { isMissingFile } from '../../../machine/files/read-text-file.ts';
import { nextRound } from '../../../machine/next-round.ts';

export interface FolderListener {
  /** A path relative to the watched folder; none when the system does not say what changed. */
  notice(path?: string): void;
  error(error: unknown): void;
  /** A folder of which nothing is wanted. It is not followed. */
  skips?(path: string): boolean;
}

export interface FolderWatch {
  close(): void;
}

/** Throws when the folder cannot be watched. Never keeps the process alive. */
export type WatchFolder = (folder: string, recursive: boolean, listener: FolderListener) => FolderWatch;

export function watchesTreesNatively(platform: NodeJS.Platform): boolean {
  return platform === 'win32' || platform === 'darwin';
}

export const watchFolder: WatchFolder = (folder, recursive, listener) => {
  if (recursive && !watchesTreesNatively(process.platform))
    return new TreeWatch(folder, '', listener, false, performance.now() + sliceMs);
  return watch(folder, { recursive, persistent: false }, (_, name) => {
    // Linux reports the end of the watched folder as a notice of its own name, and then falls silent.
    if (name === basename(folder) && !existsSync(folder)) listener.error(new Error('The folder was removed.'));
    else listener.notice(name ?? undefined);
  }).on('error', listener.error);
};

/** To follow a large tree takes seconds, so the rest of it comes after a while. */
const sliceMs = 10;

/**
 * One plain watch for each folder of a tree. Node's own recursive watching on Linux follows files instead,
 * and goes deaf to one that was replaced by a rename, which is how editors and the app save.
 */
class TreeWatch implements FolderWatch {
  readonly #own: FolderWatch;
  readonly #children = new Map<string, TreeWatch>();
  #isClosed = false;

  /** `isNew`: the folder has just appeared, so what it holds was written before anybody watched. */
  constructor(
    private readonly folder: string,
    private readonly prefix: string,
    private readonly listener: FolderListener,
    isNew: boolean,
    until: number,
  ) {
    this.#own = watch(folder, { persistent: false }, (type, name) => this.#changed(type, name)).on(
      'error',
      listener.error,
    );
    try {
      const later: string[] = [];
      for (const entry of readdirSync(folder, { withFileTypes: true })) {
        if (isNew) listener.notice(prefix + entry.name);
        if (!entry.isDirectory()) continue;
        if (performance.now() > until) later.push(entry.name);
        else this.#follow(entry.name, isNew, until);
      }
      if (later.length > 0) void this.#followLater(later);
    } catch (error) {
      this.close();
      throw error;
    }
  }

  close(): void {
    this.#isClosed = true;
    this.#own.close();
    for (const child of this.#children.values()) child.close();
    this.#children.clear();
  }

  #changed(type: string, name: string | null): void {
    this.listener.notice(name ? this.prefix + name : undefined);
    try {
      if (name && type === 'rename') this.#follow(name, true);
    } catch (error) {
      this.listener.error(error);
    }
  }

  /** What has changed there meanwhile is told as if the folder were new. */
  async #followLater(names: string[]): Promise<void> {
    for (const name of names) {
      await nextRound();
      if (this.#isClosed) return;
      try {
        if (!this.#children.has(name)) this.#follow(name, true);
      } catch (error) {
        this.listener.error(error);
      }
    }
  }

  #follow(name: string, isNew: boolean, until = performance.now() + sliceMs): void {
    this.#children.get(name)?.close();
    this.#children.delete(name);
    if (this.listener.skips?.(this.prefix + name)) return;
    const path = join(this.folder, name);
    try {
      if (!lstatSync(path).isDirectory()) return;
      this.#children.set(name, new TreeWatch(path, `${this.prefix}${name}/`, this.listener, isNew, until));
    } catch (error) {
      if (!isMissingFile(error) && systemErrorCode(error) !== 'EACCES') throw error;
    }
  }
}
