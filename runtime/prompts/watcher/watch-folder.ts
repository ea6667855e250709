import { existsSync, lstatSync, readdirSync, watch } from 'node:fs';
import { basename, join } from 'node:path';
import { systemErrorCode } from '../../../common/errors.ts';
import { isMissingFile } from '../../../machine/files/read-text-file.ts';

export interface FolderListener {
  /** A path relative to the watched folder; none when the system does not say what changed. */
  notice(path?: string): void;
  error(error: unknown): void;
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
  if (recursive && !watchesTreesNatively(process.platform)) return new TreeWatch(folder, '', listener, false);
  return watch(folder, { recursive, persistent: false }, (_, name) => {
    // Linux reports the end of the watched folder as a notice of its own name, and then falls silent.
    if (name === basename(folder) && !existsSync(folder)) listener.error(new Error('The folder was removed.'));
    else listener.notice(name ?? undefined);
  }).on('error', listener.error);
};

/**
 * One plain watch for each folder of a tree. Node's own recursive watching on Linux follows files instead,
 * and goes deaf to one that was replaced by a rename, which is how editors and the app save.
 */
class TreeWatch implements FolderWatch {
  readonly #own: FolderWatch;
  readonly #children = new Map<string, TreeWatch>();

  /** `isNew`: the folder has just appeared, so what it holds was written before anybody watched. */
  constructor(
    private readonly folder: string,
    private readonly prefix: string,
    private readonly listener: FolderListener,
    isNew: boolean,
  ) {
    this.#own = watch(folder, { persistent: false }, (type, name) => this.#changed(type, name)).on(
      'error',
      listener.error,
    );
    try {
      for (const entry of readdirSync(folder, { withFileTypes: true })) {
        if (isNew) listener.notice(prefix + entry.name);
        if (entry.isDirectory()) this.#follow(entry.name, isNew);
      }
    } catch (error) {
      this.close();
      throw error;
    }
  }

  close(): void {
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

  #follow(name: string, isNew: boolean): void {
    this.#children.get(name)?.close();
    this.#children.delete(name);
    const path = join(this.folder, name);
    try {
      if (!lstatSync(path).isDirectory()) return;
      this.#children.set(name, new TreeWatch(path, `${this.prefix}${name}/`, this.listener, isNew));
    } catch (error) {
      if (!isMissingFile(error) && systemErrorCode(error) !== 'EACCES') throw error;
    }
  }
}
