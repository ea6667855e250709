import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, renameSync } from 'node:fs';
import { type FileHandle, mkdir, rename, rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { systemErrorCode, throwBadRequest } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { open } from '../../../machine/files/open-file.ts';
import { sniffBytes } from '../../../machine/files/sniff-mime.ts';
import { storedFilePath } from '../../../machine/files/stored-file-path.ts';

export interface Content {
  id: string;
  size: number;
  /** The first bytes, which tell the type. */
  head: Buffer;
}

/** The folder of stored bytes. A blob gets its name only by the renaming of a part that is whole and on the disk. */
export class Blobs {
  readonly partsFolder: string;

  constructor(private readonly folder: string) {
    this.partsFolder = join(folder, 'tmp');
  }

  path(id: string): string {
    if (!isFileId(id)) throwBadRequest('Invalid file id.');
    return storedFilePath(this.folder, id);
  }

  /** A blob of another size, as a power cut leaves it, counts as absent and is written again. */
  async has({ id, size }: Content): Promise<boolean> {
    return (await stat(this.path(id)).catch(() => undefined))?.size === size;
  }

  /** Lends a new part to `work`, which may `commit` it as the blob of what it wrote. What is left is deleted. */
  async withPart<T>(work: (part: FileHandle, commit: (content: Content) => Promise<void>) => Promise<T>): Promise<T> {
    const path = this.#newPartPath();
    const part = await open(path, 'wx', 0o600);
    try {
      return await work(part, async (content) => {
        await part.sync();
        await part.close();
        await this.#commit(path, content);
      });
    } finally {
      await part.close();
      await rm(path, { force: true });
    }
  }

  /**
   * Takes the blob away while `forget` has its record go, and puts it back when that fails. Freeing a large file takes time, so
   * that follows, or is left to the sweep.
   */
  discard(id: string, forget: () => void): void {
    const [path, part] = [this.path(id), this.#newPartPath()];
    const isThere = moveIfThere(path, part);
    try {
      forget();
    } catch (error) {
      if (isThere) renameSync(part, path);
      throw error;
    }
    rm(part, { force: true }).catch(() => {});
  }

  #newPartPath(): string {
    mkdirSync(this.partsFolder, { recursive: true, mode: 0o700 });
    return join(this.partsFolder, `${randomUUID()}.part`);
  }

  async #commit(part: string, content: Content): Promise<void> {
    const path = this.path(content.id);
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    try {
      await rename(part, path);
    } catch (error) {
      // Windows does not replace a file that a writer of the same content has just put there.
      if (!(await this.has(content))) throw error;
    }
  }
}

function moveIfThere(from: string, to: string): boolean {
  try {
    renameSync(from, to);
    return true;
  } catch (error) {
    if (systemErrorCode(error) === 'ENOENT') return false;
    throw error;
  }
}

/** Copies a file through two buffers, so that one is written while the other is read and hashed. */
export async function copyHashing(path: string, target: FileHandle, maxBytes: number): Promise<Content> {
  const source = await open(path);
  const hash = createHash('sha256');
  let [buffer, spare] = [Buffer.allocUnsafe(mebibyte), Buffer.allocUnsafe(mebibyte)];
  let head = Buffer.alloc(0);
  let size = 0;
  try {
    for (let { bytesRead } = await source.read(buffer); bytesRead > 0; [buffer, spare] = [spare, buffer]) {
      const piece = buffer.subarray(0, bytesRead);
      size += bytesRead;
      // The file may have grown since it was measured.
      if (size > maxBytes) throwBadRequest('The file is too large.');
      if (head.length < sniffBytes) head = Buffer.concat([head, piece.subarray(0, sniffBytes - head.length)]);
      const moved = Promise.all([source.read(spare), target.writeFile(piece)]);
      hash.update(piece);
      [{ bytesRead }] = await moved;
    }
  } finally {
    await source.close();
  }
  return { id: hash.digest('hex'), size, head };
}
