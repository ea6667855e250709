import { join } from 'node:path';
import { isMissingFile } from '../../../../machine/files/read-text-file.ts';
import type { DiskEntry, FileFacts } from './disk.ts';
import type { MirrorEntry } from './mirror-entries.ts';
import type { MirroredTree } from './mirrored-tree.ts';
import { pauses } from './pauses.ts';

/** Nothing stands there when `sha` is empty. */
export interface StandingFile {
  sha: string;
  facts?: FileFacts;
  /** The computer went down before all of it was on the disk. */
  isCutOff?: true;
}

const maxFiles = 200_000;
const maxReads = 3;

/** The files of a mirrored tree as they stand on the disk. No link is followed. */
export class StandingFiles {
  #isCaseless?: boolean;

  #folders?: Map<string, ReturnType<StandingFiles['inTheWay']>>;

  constructor(private readonly tree: MirroredTree) {}

  /** Looks at each folder once during `work`, which moves and removes none. */
  inOneStep<Result>(work: () => Result): Result {
    this.#folders = new Map();
    try {
      return work();
    } finally {
      this.#folders = undefined;
    }
  }

  full(path: string): string {
    return join(this.tree.root(path), this.tree.placeOf?.(path) ?? path);
  }

  /** "unclear": what stands there is no plain file of the tree, so neither its content nor its absence means anything. */
  at(path: string): FileFacts | 'gone' | 'unclear' {
    const { tree } = this;
    if (!tree.carries(path)) return 'unclear';
    const way = this.inTheWay(path);
    if (way && way.kind !== 'file') return 'unclear';
    const entry = way ? undefined : tree.disk.at(this.full(path));
    if (entry?.kind === 'other' || (entry?.kind === 'file' && entry.facts.size > tree.maxBytes)) return 'unclear';
    if (tree.isMeant?.(path) === false) return 'unclear';
    return entry?.kind === 'file' && this.isAt(path, entry) ? entry.facts : 'gone';
  }

  /** Whether what stands there is that very file. Some disks write names in another form, and on some one name has several. */
  isAt(path: string, { name }: Pick<DiskEntry, 'name'>): boolean {
    const there = path.slice(0, path.lastIndexOf('/') + 1) + name;
    if (there === path) return true;
    return there.normalize() === path.normalize() && !this.#isOfOwn(there);
  }

  /** A file is known by that path, or was about to be when the program ended. */
  #isOfOwn(path: string): boolean {
    const { here, waits } = this.tree.entries.get(path) ?? {};
    return Boolean(here?.sha || waits?.sha);
  }

  /** The first on the way to the path that is no folder. */
  inTheWay(path: string): (Pick<DiskEntry, 'kind'> & { path: string }) | undefined {
    const folder = path.slice(0, path.lastIndexOf('/') + 1);
    if (this.#folders?.has(folder)) return this.#folders.get(folder);
    const found = this.#firstInTheWay(path);
    this.#folders?.set(folder, found);
    return found;
  }

  #firstInTheWay(path: string): (Pick<DiskEntry, 'kind'> & { path: string }) | undefined {
    for (let end = path.indexOf('/'); end > 0; end = path.indexOf('/', end + 1)) {
      const folder = path.slice(0, end);
      const entry = this.tree.disk.at(this.full(folder));
      if (!entry) return undefined;
      if (entry.kind !== 'folder') return { kind: entry.kind, path: folder };
    }
    return undefined;
  }

  /** Reads a file only when it may have changed. Nothing when that is unclear. */
  async find(path: string, known?: MirrorEntry): Promise<StandingFile | undefined> {
    for (let read = 0; read < maxReads; read++) {
      const facts = this.at(path);
      if (facts === 'unclear') return undefined;
      const found = foundUnread(facts, known);
      if (found || facts === 'gone') return found;
      const sha = await this.tree.disk.sha256(this.full(path)).catch((error) => {
        if (isMissingFile(error)) return undefined;
        throw error;
      });
      if (sha && this.isStill(path, { sha, facts })) return { sha, facts };
    }
    throw new Error('it is being written');
  }

  /** What can be found in this very step. Nothing when `find` has to say more. */
  findNow(path: string, known?: MirrorEntry): StandingFile | undefined {
    const facts = this.at(path);
    if (facts === 'unclear') return undefined;
    const found = foundUnread(facts, known);
    if (found || facts === 'gone') return found;
    const sha = this.tree.disk.sha256Now(this.full(path), facts.size);
    return sha && this.isStill(path, { sha, facts }) ? { sha, facts } : undefined;
  }

  isStill(path: string, { facts }: StandingFile): boolean {
    const now = this.at(path);
    return typeof now === 'object' ? isSameFile(now, facts) : now === 'gone' && !facts;
  }

  /** Those under the path, or everywhere. */
  async list(below?: string): Promise<string[]> {
    const { disk, carries } = this.tree;
    const found: string[] = [];
    const folders = below === undefined ? [...this.tree.starts] : [below];
    for (const pause = pauses(); folders.length > 0 && found.length < maxFiles; await pause()) {
      const folder = folders.pop() as string;
      const entry = folder ? disk.at(this.full(folder)) : undefined;
      if (entry?.kind === 'file' && carries(folder)) found.push(folder);
      if ((folder && entry?.kind !== 'folder') || this.inTheWay(folder)) continue;
      for (const { name, kind } of disk.names(this.full(folder))) {
        const path = folder ? `${folder}/${name}` : name;
        if (kind === 'other' || !carries(path)) continue;
        (kind === 'folder' ? folders : found).push(path);
      }
    }
    return this.#asKnown(found.slice(0, maxFiles));
  }

  /** Where case doesn't count, a folder may be spelled as on no other PC. Its files keep the paths they are known by. */
  #asKnown(found: string[]): string[] {
    const { disk, entries } = this.tree;
    if (found.length === 0) return found;
    this.#isCaseless ??= disk.ignoresCase(this.tree.root(found[0] ?? ''));
    if (!this.#isCaseless) return found;
    const known = new Map(entries.paths().map((path) => [folded(path), path]));
    const standing = new Set(found);
    return found.map((path) => {
      const other = known.get(folded(path));
      // Where both stand, they are two files.
      return other === undefined || standing.has(other) || this.#isOfOwn(path) ? path : other;
    });
  }
}

/** Nothing when the file has to be read. */
function foundUnread(facts: FileFacts | 'gone', known?: MirrorEntry): StandingFile | undefined {
  if (facts === 'gone') return { sha: '' };
  if (known?.here?.sha && isSameFile(facts, known.facts)) return { sha: known.here.sha, facts };
  return known?.facts && isCutOff(facts, known.facts) ? { sha: '', facts, isCutOff: true } : undefined;
}

export function isSameFile(a: FileFacts, b: FileFacts | undefined): boolean {
  return b !== undefined && a.size === b.size && a.mtime === b.mtime && a.ctime === b.ctime;
}

/** Shorter than it was, by nobody's hand: an edit changes the time. */
function isCutOff(facts: FileFacts, known: FileFacts): boolean {
  return facts.size < known.size && facts.mtime === known.mtime;
}

function folded(path: string): string {
  const name = path.lastIndexOf('/') + 1;
  return path.slice(0, name).toLowerCase().normalize() + path.slice(name).normalize();
}
