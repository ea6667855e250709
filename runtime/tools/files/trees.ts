// Walks over a folder and all that is in it. Links are never entered.
import type { Stats } from 'node:fs';
import { chmod, lstat, readdir, rmdir, unlink } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { systemErrorCode } from '../../../common/errors.ts';
import { sha256Hex } from '../../../machine/encodings.ts';

/** Names, in lower case, that show a folder to be a company's data or a browser profile. */
const dataMarks = ['ostrel.db', 'local state', 'login data', 'key4.db'];
const batchSize = 24;
/** A command waits for its question while they are looked at. */
const mostEntries = 50_000;
/** What no person puts there: their system does, once they look into the folder. */
const madeByLooking = /^(?:\.DS_Store|Thumbs\.db|desktop\.ini|\.directory)$/i;

/** All that one look found at a path. Whoever removes it hands this on: what has come or changed since then stays. */
export class SeenTree {
  files = 0;
  folders = 0;
  links = 0;
  bytes = 0;
  /** The first data mark found, as "<folder> (<mark>)". */
  mark?: string;
  readonly #entries = new Set<number>();
  #sum = 0;

  /** Equal for two looks that found the same. */
  get state(): string {
    return [this.files, this.folders, this.links, this.bytes, this.#sum].join(' ');
  }

  get count(): number {
    return this.files + this.folders + this.links;
  }

  note(path: string, stats: Stats): void {
    if (isMadeByLooking(path, stats)) return;
    if (stats.isSymbolicLink()) this.links++;
    else if (stats.isDirectory()) this.folders++;
    else {
      this.files++;
      this.bytes += stats.size;
    }
    const entry = entryOf(path, stats);
    this.#entries.add(entry);
    this.#sum = (this.#sum + entry) % hashes;
  }

  holds(path: string, stats: Stats): boolean {
    return isMadeByLooking(path, stats) || this.#entries.has(entryOf(path, stats));
  }
}

function isMadeByLooking(path: string, stats: Stats): boolean {
  return stats.isFile() && madeByLooking.test(basename(path));
}

/** One entry as a number, since a folder may hold a million. */
function entryOf(path: string, stats: Stats): number {
  return Number.parseInt(sha256Hex(`${path}\n${stateOfEntry(stats)}`).slice(0, 13), 16);
}

const hashes = 2 ** 52;

/** A folder's own times change with each name in it. */
export function stateOfEntry(stats: Stats): string {
  if (!stats.isFile()) return `${stats.ino} ${stats.isDirectory() ? 'folder' : 'other'}`;
  return `${stats.ino} ${stats.size} ${stats.mtimeMs}`;
}

export async function measureTree(
  root: string,
  signal: AbortSignal,
  { stopAtMark, most = Infinity }: { stopAtMark: boolean; most?: number },
): Promise<SeenTree> {
  const size = new SeenTree();
  const walk = async (path: string): Promise<void> => {
    signal.throwIfAborted();
    if ((size.mark && stopAtMark) || size.count > most) return;
    const stats = await lstat(path);
    size.note(path, stats);
    if (!stats.isDirectory()) return;
    const entries = await readdir(path, { withFileTypes: true });
    const mark = entries.find((entry) => dataMarks.includes(entry.name.toLowerCase()) && !entry.isSymbolicLink());
    if (mark) size.mark ??= `${path} (${mark.name})`;
    await inBatches(entries, ({ name }) => walk(join(path, name)));
  };
  await walk(root);
  return size;
}

/** What stands at a path, with all that is in a folder, or in a very large one with what lies right in it; empty for nothing. */
export async function stateAt(path: string, signal = new AbortController().signal): Promise<string> {
  const stats = await lstat(path).catch((error) => {
    if (!['ENOENT', 'ENOTDIR'].includes(systemErrorCode(error) ?? '')) throw error;
  });
  if (!stats?.isDirectory()) return stats ? stateOfEntry(stats) : '';
  const tree = await measureTree(path, signal, { stopAtMark: false, most: mostEntries });
  if (tree.count <= mostEntries) return tree.state;
  const top = new SeenTree();
  await inBatches(await readdir(path), async (name) => top.note(name, await lstat(join(path, name))));
  return top.state;
}

interface Removal {
  seen: SeenTree;
  signal: AbortSignal;
  /** Told of each entry that went, so that a failure can say how far it came. */
  removed(): void;
  /** Told of each that stays, because it came or was changed after the look. */
  kept(path: string): void;
}

/** Depth first. */
export async function removeTree(path: string, removal: Removal): Promise<void> {
  const { seen, signal, removed, kept } = removal;
  signal.throwIfAborted();
  const stats = await lstat(path);
  if (!seen.holds(path, stats)) return kept(path);
  if (stats.isSymbolicLink()) await removeLink(path);
  else if (stats.isDirectory()) {
    await inBatches(await readdir(path), (name) => removeTree(join(path, name), removal));
    signal.throwIfAborted();
    const isEmpty = await rmdir(path).then(
      () => true,
      (error) => {
        if (!['ENOTEMPTY', 'EEXIST'].includes(systemErrorCode(error) ?? '')) throw error;
      },
    );
    if (!isEmpty) return kept(path);
  } else await unlinkFile(path, stats);
  removed();
}

/** A Windows junction goes as an empty folder does. */
export async function removeLink(path: string): Promise<void> {
  await unlink(path).catch((error) => {
    if (!['EPERM', 'EISDIR', 'EACCES'].includes(systemErrorCode(error) ?? '')) throw error;
    return rmdir(path).catch(() => Promise.reject(error));
  });
}

async function unlinkFile(path: string, { mode }: Stats): Promise<void> {
  await unlink(path).catch(async (error) => {
    if (process.platform !== 'win32' || systemErrorCode(error) !== 'EPERM') throw error;
    await chmod(path, mode | 0o200);
    await unlink(path);
  });
}

/** A failure is passed on only when its whole batch has ended: nothing goes on after the answer. */
export async function inBatches<T>(items: T[], work: (item: T) => Promise<void>): Promise<void> {
  for (let from = 0; from < items.length; from += batchSize) {
    const outcomes = await Promise.allSettled(items.slice(from, from + batchSize).map(work));
    for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
  }
}
