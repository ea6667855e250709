import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { removeCutOffWrites, writeBytesAtomic } from '../../machine/files/write-file-atomic.ts';
import { Recording } from './model/recording.ts';

const ending = '.pcm';

/** Recordings that nobody could hear yet, as files: the person was told that they are kept. */
export class HeldFolder {
  readonly #files = new Map<Recording, string>();
  #last = 0;

  constructor(private readonly folder: string) {}

  /** The oldest first. */
  read(): Recording[] {
    attempt(() => removeCutOffWrites(this.folder));
    const names = attempt(() => readdirSync(this.folder)) ?? [];
    for (const name of names.filter((one) => one.endsWith(ending)).sort()) {
      const recording = new Recording();
      if (attempt(() => recording.add(0, readFileSync(join(this.folder, name))))) this.#files.set(recording, name);
    }
    return [...this.#files.keys()];
  }

  /** These, and no others. */
  keep(held: readonly Recording[]): void {
    for (const [recording, name] of this.#files) {
      if (held.includes(recording)) continue;
      this.#files.delete(recording);
      rmSync(join(this.folder, name), { force: true });
    }
    for (const recording of held.filter((one) => !this.#files.has(one))) {
      this.#last = Math.max(this.#last + 1, Date.now());
      const name = `${this.#last}${ending}`;
      writeBytesAtomic(join(this.folder, name), recording.sound());
      this.#files.set(recording, name);
    }
  }
}
