import { sha256Hex } from '../../../../machine/encodings.ts';
import type { Disk, DiskEntry, FileFacts } from './disk.ts';

interface Node {
  /** The whole path, as it was spelled when it was made. */
  path: string;
  kind: DiskEntry['kind'];
  text: string;
  facts: FileFacts;
}

/** A disk in memory, with absolute paths. One that ignores case keeps the spelling, as those of macOS and Windows do. */
export class MemoryDisk implements Disk {
  nodes = new Map<string, Node>();
  /** What happens while a file is being read. */
  reading = async () => {};
  now = () => 0;
  /** What happens once a file that came in stands in its place. */
  placed = (_text: string) => {};
  #changes = 0;

  constructor(readonly isCaseless = false) {}

  at(path: string): DiskEntry | undefined {
    const node = this.nodes.get(this.#key(path));
    return node && { kind: node.kind, name: nameOf(node.path), facts: { ...node.facts } };
  }

  names(folder: string): { name: string; kind: DiskEntry['kind'] }[] {
    const start = this.#key(`${folder}/`);
    return [...this.nodes]
      .filter(([key]) => key.startsWith(start) && !key.slice(start.length).includes('/'))
      .map(([, node]) => ({ name: nameOf(node.path), kind: node.kind }));
  }

  ignoresCase(): boolean {
    return this.isCaseless;
  }

  text(path: string): string | undefined {
    return this.read(path);
  }

  async sha256(path: string): Promise<string> {
    await this.reading();
    const text = this.read(path);
    if (text === undefined) throw Object.assign(new Error('ENOENT'), { code: 'ENOENT' });
    return sha256Hex(text);
  }

  sha256Now(path: string): string | undefined {
    const text = this.read(path);
    // For every other text it has to be waited.
    return text === undefined || /[02468]$/.test(text) ? undefined : sha256Hex(text);
  }

  rename(from: string, to: string): void {
    const node = this.nodes.get(this.#key(from));
    if (node?.kind !== 'file') throw new Error(`no file at ${from}`);
    this.#makeFolders(to);
    this.nodes.delete(this.#key(from));
    this.nodes.set(this.#key(to), { ...node, path: to, facts: { ...node.facts, ctime: ++this.#changes } });
  }

  place(part: string, path: string, { mtime, mode }: { mtime: number; mode: number }): FileFacts {
    const text = this.read(part) ?? '';
    this.write(path, text, mtime, mode, true);
    this.removeFile(part);
    this.placed(text);
    return { ...(this.at(path) as DiskEntry).facts };
  }

  setMode(path: string, mode: number): void {
    const node = this.nodes.get(this.#key(path));
    if (node) node.facts = { ...node.facts, mode, ctime: ++this.#changes };
  }

  removeFile(path: string): void {
    if (this.at(path)?.kind !== 'folder') this.nodes.delete(this.#key(path));
  }

  removeEmptyFolder(path: string): boolean {
    return this.at(path)?.kind === 'folder' && this.names(path).length === 0 && this.nodes.delete(this.#key(path));
  }

  mayStillChange({ mtime }: FileFacts): boolean {
    return mtime === this.now();
  }

  read(path: string): string | undefined {
    const node = this.nodes.get(this.#key(path));
    return node?.kind === 'file' ? node.text : undefined;
  }

  /** Into the file that is there, or as a new one in its place. */
  write(path: string, text: string, mtime = 0, mode = 0o644, isNew = false): void {
    const old = this.nodes.get(this.#key(path));
    if (old && old.kind !== 'file') throw new Error(`EISDIR ${path}`);
    this.#makeFolders(path);
    const facts = { size: text.length, mtime, ctime: ++this.#changes, mode: isNew ? mode : (old?.facts.mode ?? mode) };
    this.nodes.set(this.#key(path), { path: isNew ? path : (old?.path ?? path), kind: 'file', text, facts });
  }

  link(path: string): void {
    this.#makeFolders(path);
    const facts = { size: 0, mtime: 0, ctime: ++this.#changes };
    this.nodes.set(this.#key(path), { path, kind: 'other', text: '', facts });
  }

  unlink(path: string): void {
    this.nodes.delete(this.#key(path));
  }

  files(root: string): Record<string, string> {
    const inside = [...this.nodes.values()].filter(({ kind, path }) => kind === 'file' && path.startsWith(`${root}/`));
    return Object.fromEntries(inside.map(({ path, text }) => [path.slice(root.length + 1), text]).sort());
  }

  copy(): Map<string, Node> {
    return new Map([...this.nodes].map(([key, node]) => [key, { ...node }]));
  }

  #makeFolders(path: string): void {
    for (let end = path.indexOf('/', 1); end > 0; end = path.indexOf('/', end + 1)) {
      const folder = path.slice(0, end);
      const there = this.nodes.get(this.#key(folder));
      if (there && there.kind !== 'folder') throw new Error(`ENOTDIR ${folder}`);
      const facts = { size: 0, mtime: 0, ctime: 0 };
      if (!there) this.nodes.set(this.#key(folder), { path: folder, kind: 'folder', text: '', facts });
    }
  }

  #key(path: string): string {
    return this.isCaseless ? path.toLowerCase().normalize() : path;
  }
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}
