import { constants } from 'node:fs';
import { copyFile, mkdir, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText, OstrelError } from '../../../common/errors.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { dayMs, hourMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { removeStale } from '../clean-up/remove-stale.ts';
import { openNameOf } from './extensions.ts';

/** Other programs get copies of stored files, never the blobs: they may write to what they open. */
export class OpenCopies {
  readonly #root: string;
  #sweptAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly services: Services) {
    this.#root = join(services.paths.temp, 'open');
  }

  /** The path of a copy. It bears the blob's time, which tells it from one that was edited since. */
  async of(file: StoredFile): Promise<string> {
    const folder = file.id.slice(0, 16);
    const path = join(this.#root, folder, openNameOf(file));
    const source = await this.services.files.local(file.id);
    const [blob, copy] = await Promise.all([source, path].map((each) => stat(each).catch(() => undefined)));
    if (copy?.size === file.size && (!blob || Math.abs(copy.mtimeMs - blob.mtimeMs) < 2)) return path;
    if (!blob) {
      throw new OstrelError('unavailable', 'This file is still on your other PC, which is not reachable right now.');
    }
    await mkdir(join(this.#root, folder), { recursive: true, mode: 0o700 });
    await copyFile(source, path, constants.COPYFILE_FICLONE);
    await utimes(path, blob.atime, blob.mtime);
    this.#sweep(folder);
    return path;
  }

  #sweep(inUse: string): void {
    const { clock, log } = this.services;
    if (clock.now() - this.#sweptAt < hourMs) return;
    this.#sweptAt = clock.now();
    removeStale(this.#root, { before: clock.now() - dayMs, concerns: ({ name }) => name !== inUse }).catch((error) =>
      log.debug('open copies cleanup skipped', { error: errorText(error) }),
    );
  }
}
