import { keepNewest } from '../../../../../common/keep-newest.ts';
import type { Thumbnail } from '../../../../../common/records/media-entry.ts';
import { minuteMs } from '../../../../../common/time/durations.ts';

const limits = { pictures: 300, fetches: 3, missMs: minuteMs };

/** Addresses of thumbnails. Null says that a file has none for now. */
export class ThumbCache {
  /** The one used last stands last. */
  readonly #pictures = new Map<string, string>();
  readonly #missUntil = new Map<string, number>();
  readonly #fetches = new Map<string, Promise<string | null>>();
  readonly #waiting: (() => void)[] = [];
  #running = 0;

  constructor(
    private readonly fetch: (fileId: string) => Promise<Thumbnail | null>,
    private readonly now = Date.now,
  ) {}

  peek(id: string): string | null | undefined {
    const picture = this.#pictures.get(id);
    if (!picture && (this.#missUntil.get(id) ?? 0) > this.now()) return null;
    this.drop(id);
    if (picture) this.#pictures.set(id, picture);
    return picture;
  }

  async get(id: string): Promise<string | null> {
    const known = this.peek(id);
    if (known !== undefined) return known;
    const fetching = this.#fetches.get(id) ?? this.#load(id);
    this.#fetches.set(id, fetching);
    return fetching;
  }

  drop(id: string): void {
    this.#pictures.delete(id);
    this.#missUntil.delete(id);
  }

  async #load(id: string): Promise<string | null> {
    if (this.#running < limits.fetches) this.#running++;
    else await new Promise<void>((start) => this.#waiting.push(start));
    const picture = thumbDataUrl(await this.fetch(id).catch(() => null));
    if (picture) this.#pictures.set(id, picture);
    else this.#missUntil.set(id, this.now() + limits.missMs);
    keepNewest(this.#pictures, limits.pictures);
    this.#fetches.delete(id);
    const next = this.#waiting.shift();
    if (next) next();
    else this.#running--;
    return picture;
  }
}

function thumbDataUrl(answer: Thumbnail | null): string | null {
  const usable = answer?.dataBase64 && /^image\/(jpeg|png)$/.test(answer.mime);
  return usable ? `data:${answer.mime};base64,${answer.dataBase64}` : null;
}
