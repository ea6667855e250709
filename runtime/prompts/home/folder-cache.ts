import { keepNewest } from '../../../common/keep-newest.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { pathKey } from '../../../machine/files/path-keys.ts';

const lifeMs = 10 * minuteMs;
const maxFolders = 32;

/** Keeps what was found in a folder for some minutes, so that not every turn searches a large repository. */
export class FolderCache<Found> {
  readonly #entries = new Map<string, { at: number; found: Found }>();

  constructor(
    private readonly clock: Clock,
    private readonly search: (folder: string) => Found,
  ) {}

  get(folder: string): Found {
    const at = this.clock.now();
    const kept = this.#entries.get(pathKey(folder));
    if (kept && at - kept.at < lifeMs) return kept.found;
    const found = this.search(folder);
    this.forget(folder);
    this.#entries.set(pathKey(folder), { at, found });
    keepNewest(this.#entries, maxFolders);
    return found;
  }

  forget(folder: string): void {
    this.#entries.delete(pathKey(folder));
  }
}
