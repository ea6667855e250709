import { createHash } from 'node:crypto';
import { cp, mkdir, open, rename, rm, rmdir, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { OstrelError, systemErrorCode, throwBadRequest } from '../../../common/errors.ts';
import { asText, type JsonObject } from '../../../common/json.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { numberedPaths } from '../../../machine/files/numbered-paths.ts';
import { safePathPart } from '../../../machine/files/safe-file-name.ts';
import { appendPiece } from '../../media/store/file-pieces.ts';
import type { Landing } from './choose-landing.ts';

const maxFiles = 200_000;

interface Announced {
  id: string;
  name: string;
  isFolder: boolean;
  /** More than this is refused: the disk was asked for no more. */
  maxBytes: number;
}

export const noLongerOpen = () =>
  new OstrelError('conflict', 'This transfer is no longer open here (it stopped); I send it again from the start.');

/** One file or folder on its way in. It is seen under its name only once it is whole, and nothing stays of a broken one. */
export class IncomingCopy {
  /** The last answer, once all is in place. */
  result?: JsonObject;
  /** What grows until it is whole: the file, or the folder around all files. */
  readonly part: string;
  readonly #placed = new Map<string, string>();
  readonly #queue = new SerialQueue();
  #bytes = 0;
  /** Of the file that is coming in. */
  #hash = createHash('sha256');
  #isDropped = false;
  #isPartlyClosed = false;

  constructor(
    private readonly announced: Announced,
    private readonly landing: Landing,
  ) {
    const { id, isFolder } = announced;
    this.part = join(landing.dir, isFolder ? `.${id}.partdir` : `.${id}.part`);
  }

  take(request: JsonObject): Promise<JsonObject> {
    return this.#queue.run(async () => {
      if (this.#isDropped) throw noLongerOpen();
      try {
        return await (this.announced.isFolder ? this.#takeForFolder(request) : this.#takeForFile(request));
      } catch (error) {
        await this.#remove();
        throw error;
      }
    });
  }

  drop(): Promise<void> {
    return this.#queue.run(() => this.#remove());
  }

  async #remove(): Promise<void> {
    this.#isDropped = true;
    if (!this.result) await rm(this.part, { recursive: true, force: true });
  }

  async #takeForFile(request: JsonObject): Promise<JsonObject> {
    if (request.resume === true) return { have: await sizeOf(this.part) };
    if (!(await this.#append(this.part, request))) return {};
    const path = await this.#land();
    this.result = { ok: true, path };
    return { path };
  }

  async #takeForFolder(request: JsonObject): Promise<JsonObject> {
    if (request.done === true) {
      const path = await this.#land();
      this.result = { ok: true, path, files: this.#placed.size };
      return this.result;
    }
    if (request.resume === true && request.rel === undefined) return {};
    // Two names over there may become one here, so the place alone does not say which file is meant.
    const given = asText(request.rel);
    const rel = safeRelative(given);
    const target = join(this.part, rel);
    if (request.dir === true) {
      await mkdir(target, { recursive: true });
      return {};
    }
    const part = join(dirname(target), `.${this.announced.id}.part`);
    if (request.resume === true) {
      const path = this.#placed.get(given);
      return path ? { path } : { have: await sizeOf(part) };
    }
    await mkdir(dirname(target), { recursive: true });
    if (!(await this.#append(part, request))) return {};
    if (this.#placed.size >= maxFiles) throw new OstrelError('conflict', 'A folder holds at most 200,000 files.');
    const path = await moveInto(dirname(target), basename(target), part);
    this.#placed.set(given, path);
    const { dir, isOpen } = this.landing;
    // A folder that is open may get parts that are not, such as what git would run.
    this.#isPartlyClosed ||= !isOpen(join(dir, this.announced.name, rel));
    return { path };
  }

  /** Says whether the file is whole. */
  async #append(part: string, { dataBase64, offset, last, sha256 }: JsonObject): Promise<boolean> {
    if (typeof dataBase64 !== 'string' || typeof offset !== 'number')
      throwBadRequest('A file piece needs offset and dataBase64.');
    const { name, maxBytes } = this.announced;
    const bytes = Buffer.from(dataBase64, 'base64');
    this.#bytes += bytes.length;
    if (this.#bytes > maxBytes)
      throw new OstrelError('conflict', `More of ${name} came than was announced; nothing of it was kept.`);
    await appendPiece(part, offset, bytes);
    if (offset === 0) this.#hash = createHash('sha256');
    this.#hash.update(bytes);
    if (last !== true) return false;
    if (sha256 !== undefined && this.#hash.digest('hex') !== asText(sha256).toLowerCase()) {
      const text = `${name} arrived with other bytes than were sent (sha256); nothing of it was kept.`;
      throw new OstrelError('conflict', text);
    }
    return true;
  }

  async #land(): Promise<string> {
    const { dir, openInbox, isOpen } = this.landing;
    const { name } = this.announced;
    const isClosed = this.#isPartlyClosed || !isOpen(join(dir, name));
    return moveInto(isClosed ? await openInbox() : dir, name, this.part, this.announced.isFolder);
  }
}

/** The name is taken first: others may arrive under it at the same moment. */
async function moveInto(dir: string, name: string, from: string, isFolder = false): Promise<string> {
  const paths = numberedPaths(dir, name, { isFolder });
  let path = paths.next().value;
  while (!(await takeName(path, isFolder))) path = paths.next().value;
  try {
    await replaceEmpty(path, from, isFolder);
    return path;
  } catch (error) {
    await rm(path, { recursive: true, force: true });
    throw error;
  }
}

async function takeName(path: string, isFolder: boolean): Promise<boolean> {
  try {
    if (isFolder) await mkdir(path);
    else await (await open(path, 'wx')).close();
    return true;
  } catch (error) {
    if (systemErrorCode(error) === 'EEXIST') return false;
    throw error;
  }
}

async function replaceEmpty(path: string, from: string, isFolder: boolean): Promise<void> {
  // Windows moves no folder onto another one, not even onto an empty one.
  if (isFolder && process.platform === 'win32') await rmdir(path);
  await rename(from, path).catch(async (error) => {
    if (systemErrorCode(error) !== 'EXDEV') throw error;
    await cp(from, path, { recursive: true });
    await rm(from, { recursive: true });
  });
}

async function sizeOf(path: string): Promise<number> {
  return (await stat(path).catch(() => undefined))?.size ?? 0;
}

function safeRelative(rel: unknown): string {
  if (typeof rel !== 'string' || !rel || rel.length > 2048)
    throwBadRequest('A piece of a folder names its place in it (rel).');
  return join(...rel.split('/').map(safePathPart));
}
