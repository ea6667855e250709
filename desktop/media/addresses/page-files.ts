import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { regularFile } from '../../../machine/files/regular-file.ts';

/** The built page. */
export class PageFiles {
  readonly #held?: Promise<ReadonlyMap<string, Buffer>>;

  /**
   * `hold` keeps the files as they are now: another company's window may install an update, which replaces them, while
   * the rest of this company's app goes on as it was started.
   */
  constructor(folder: string, hold = false) {
    if (hold) this.#held = readAll(folder).catch(() => new Map());
  }

  async read(path: string): Promise<Buffer | undefined> {
    const held = (await this.#held)?.get(path);
    return held ?? ((await regularFile(path)) && readFile(path).catch(() => undefined));
  }
}

async function readAll(folder: string): Promise<ReadonlyMap<string, Buffer>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries
    .filter((entry) => entry.isFile() && !entry.name.endsWith('.map'))
    .map(({ parentPath, name }) => join(parentPath, name));
  return new Map(await Promise.all(paths.map(async (path) => [path, await readFile(path)] as const)));
}
