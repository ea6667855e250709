import type { FileFacts } from './disk.ts';
import type { FileVersion } from './file-version.ts';
import type { MirrorEntry } from './mirror-entries.ts';
import type { MirroredTree, MirrorHost } from './mirrored-tree.ts';
import { isSameFile, type StandingFiles } from './standing-files.ts';

/** Puts files of other PCs into their places. Each step is done at once. */
export class FilePlaces {
  constructor(
    private readonly tree: MirroredTree,
    private readonly host: MirrorHost,
    private readonly files: StandingFiles,
  ) {}

  /** Moves away what stands where the file or one of its folders belongs. Says whether the place is free. */
  makeRoom(path: string): boolean {
    const { disk } = this.tree;
    const file = this.files.inTheWay(path);
    if (file) {
      this.moveAside(file.path, this.tree.entries.get(file.path)?.here?.by ?? this.host.self());
      this.host.later([file.path]);
      return true;
    }
    const entry = disk.at(this.files.full(path));
    if (entry?.kind === 'folder') return this.#removeFolder(path);
    const spelled = path.slice(0, path.lastIndexOf('/') + 1) + (entry?.name ?? '');
    if (!entry || this.files.isAt(path, entry)) return true;
    this.moveAside(spelled, this.tree.entries.get(spelled)?.here?.by ?? this.host.self());
    this.host.later([spelled]);
    return true;
  }

  #removeFolder(path: string): boolean {
    const { disk } = this.tree;
    const inner = disk.names(this.files.full(path));
    return (
      inner.every(({ name, kind }) => kind === 'folder' && this.#removeFolder(`${path}/${name}`)) &&
      disk.removeEmptyFolder(this.files.full(path))
    );
  }

  /**
   * Keeps the file that stands there beside the one that is to come. From then on the copy is a file of its own: it stays when
   * a PC that hadn't heard of it writes over that edit.
   */
  moveAside(path: string, by: number, sha = this.#shaOf(path)): void {
    const { disk } = this.tree;
    for (let nth = 1; nth < 100; nth++) {
      const copy = this.tree.copyPath(path, this.host.label(by), nth);
      if (!copy) return;
      if (disk.at(this.files.full(copy))) {
        // The same words stand beside it already.
        if (!sha || this.#shaOf(copy) !== sha) continue;
        disk.removeFile(this.files.full(path));
      } else {
        disk.rename(this.files.full(path), this.files.full(copy));
        this.host.kept?.(path, copy);
        this.host.later([copy]);
      }
      return;
    }
    throw new Error('no free name beside it');
  }

  /** Nothing when the file may have changed since its content was last seen. */
  #shaOf(path: string): string | undefined {
    const { here, facts } = this.tree.entries.get(path) ?? {};
    const entry = this.tree.disk.at(this.files.full(path));
    return entry && isSameFile(entry.facts, facts) ? here?.sha : undefined;
  }

  put(path: string, given: FileVersion, part: string | undefined, replaced?: FileFacts): void {
    if (part) this.#replace(path, given, part, replaced);
    else {
      this.host.arrives?.(path, undefined);
      if (replaced) this.tree.disk.removeFile(this.files.full(path));
      this.#removeEmptied(path);
      this.tree.entries.put(path, { here: given });
    }
    this.host.arrived?.(path);
  }

  /** Should the program end before all is written down, the file would be somebody's edit if nothing waited for it. */
  #replace(path: string, given: FileVersion, part: string, replaced?: FileFacts): void {
    const { entries } = this.tree;
    const before = entries.get(path);
    entries.put(path, { ...before, waits: given });
    try {
      entries.put(path, this.place(path, given, part, replaced));
    } catch (error) {
      if (before) entries.put(path, before);
      else entries.delete(path);
      throw error;
    }
  }

  /** Gives what is to be known of the file from now on. */
  place(path: string, given: FileVersion, part: string, replaced?: FileFacts): MirrorEntry {
    this.host.arrives?.(path, part);
    const mode = modeFor(replaced?.mode ?? this.tree.mode, given.run);
    const as = { mtime: given.mtime || this.host.now(), mode };
    const facts = this.tree.disk.place(part, this.files.full(path), as);
    return { here: given, ...(facts && { facts }) };
  }

  /** Or a file could never take the place of a folder. */
  #removeEmptied(path: string): void {
    for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1)) {
      const folder = path.slice(0, end);
      if (this.tree.keepsFolder?.(folder) || !this.tree.disk.removeEmptyFolder(this.files.full(folder))) return;
    }
  }
}

export function mayRun(facts: FileFacts | undefined): true | undefined {
  return facts?.mode && facts.mode & 0o100 ? true : undefined;
}

/** Whoever may read it may run it. */
export function modeFor(mode: number, run: true | undefined): number {
  if (Boolean(mode & 0o100) === Boolean(run)) return mode;
  return run ? mode | ((mode & 0o444) >> 2) : mode & ~0o111;
}
