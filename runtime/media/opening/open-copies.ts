import { constants } from 'node:fs';
import { lstat, mkdir, readdir, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText, OstrelError } from '../../../common/errors.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import { copyFile } from '../../../machine/files/open-file.ts';
import type { Services } from '../../services.ts';
import { sha256OfFile } from '../store/file-pieces.ts';
import { openNameOf } from './extensions.ts';

/** A program may have one open for days before it saves. */
const keptMs = 7 * dayMs;

/**
 * Other programs get copies of stored files, never the blobs: they may write to what they open. What the person has
 * changed there is theirs: it is opened again, and stays for good.
 */
export class OpenCopies {
  readonly #root: string;
  #sweptAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly services: Services) {
    // Not among the scratch files, where agents write and clear up.
    this.#root = join(services.paths.data, 'opened-files');
  }

  async of(file: StoredFile): Promise<string> {
    const folder = join(this.#root, file.id.slice(0, 16));
    const path = join(folder, openNameOf(file));
    // A program that dies while it saves leaves an empty one.
    if ((await sizeOf(path)) > 0) return path;
    const source = await localSource(this.services, file);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const part = join(folder, `.${file.id.slice(0, 16)}.part`);
    await copyFile(source, part, constants.COPYFILE_FICLONE);
    await rename(part, path);
    this.#sweep(folder);
    return path;
  }

  #sweep(inUse: string): void {
    const { clock, log } = this.services;
    if (Math.abs(clock.now() - this.#sweptAt) < hourMs) return;
    this.#sweptAt = clock.now();
    this.#removeUnchanged(inUse, clock.now() - keptMs).catch((error) =>
      log.debug('open copies cleanup skipped', { error: errorText(error) }),
    );
  }

  async #removeUnchanged(inUse: string, before: number): Promise<void> {
    for (const name of await readdir(this.#root)) {
      const folder = join(this.#root, name);
      if (folder === inUse || (await lstat(folder)).mtimeMs >= before) continue;
      if (await isUnchanged(folder, name)) await rm(folder, { recursive: true, force: true });
    }
  }
}

/** Also what a program has put beside a copy is the person's, or says that it is open there. */
async function isUnchanged(folder: string, id: string): Promise<boolean> {
  for (const name of await readdir(folder)) {
    const isCopy = name.endsWith('.part') || (await sha256OfFile(join(folder, name)).catch(() => '')).startsWith(id);
    if (!isCopy) return false;
  }
  return true;
}

/** Fails for a file that lies on another PC out of reach. */
export async function localSource({ files }: Pick<Services, 'files'>, { id }: StoredFile): Promise<string> {
  const source = await files.local(id);
  if (await stat(source).catch(() => undefined)) return source;
  throw new OstrelError('unavailable', 'This file is still on your other PC, which is not reachable right now.');
}

async function sizeOf(path: string): Promise<number> {
  return (await stat(path).catch(() => undefined))?.size ?? 0;
}
