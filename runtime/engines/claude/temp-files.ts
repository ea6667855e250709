import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFile } from '../../../machine/files/open-file.ts';

/** Files that a process reads at its start. They hold the prompt and a token, so only their owner reads them. */
export class TempFiles {
  readonly #paths: string[] = [];

  constructor(
    private readonly folder: string,
    private readonly name: string,
  ) {}

  /** Gives the path; nothing for an empty text. */
  async write(ending: string, text: string): Promise<string | undefined> {
    if (!text) return undefined;
    const path = join(this.folder, this.name + ending);
    this.#paths.push(path);
    await mkdir(this.folder, { recursive: true, mode: 0o700 });
    await writeFile(path, text, { mode: 0o600 });
    return path;
  }

  async remove(): Promise<void> {
    await Promise.allSettled(this.#paths.splice(0).map((path) => rm(path)));
  }
}
