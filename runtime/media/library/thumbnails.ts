import { existsSync, mkdirSync, rmSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { errorData } from '../../../common/error-data.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { isFileId } from '../../../common/ids.ts';
import { keepNewest } from '../../../common/keep-newest.ts';
import type { MediaEntry, Thumbnail } from '../../../common/records/media-entry.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { minuteMs, secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { writeBytesAtomic } from '../../../machine/files/write-file-atomic.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { MediaRepo } from '../media-repo.ts';

const maxPx = 160;
const maxBytes = 48_000;
const sweepAfterMs = 30 * secondMs;
const maxMisses = 5000;
const endings = [
  ['jpg', 'image/jpeg'],
  ['png', 'image/png'],
] as const;

export function thumbsFolder({ paths }: Pick<Services, 'paths'>): string {
  return join(paths.data, 'media-thumbs');
}

/** Small pictures of images and videos, each made once by the desktop host and kept as a file. */
export class Thumbnails {
  readonly #folder: string;
  readonly #flights = new Map<string, Promise<Thumbnail | null>>();
  /** By file: no new try before this time. */
  readonly #misses = new Map<string, number>();
  readonly #queue = new SerialQueue();
  #sweepTimer?: unknown;

  constructor(private readonly services: Services) {
    this.#folder = thumbsFolder(services);
  }

  async thumb(id: string): Promise<Thumbnail | null> {
    const { files, clock } = this.services;
    if (!isFileId(id)) throwBadRequest('Invalid file id.');
    this.#sweepTimer ??= unrefTimers.set(() => void this.sweep(), sweepAfterMs);
    if (!files.get(id)) return null;
    const kept = this.#kept(id);
    if (kept !== undefined) return kept;
    if ((this.#misses.get(id) ?? 0) > clock.now()) return null;
    return this.#flights.get(id) ?? this.#queued(id);
  }

  forget(id: string): void {
    if (!isFileId(id)) return;
    this.#misses.delete(id);
    for (const ending of ['jpg', 'png', 'none']) attempt(() => rmSync(join(this.#folder, `${id}.${ending}`)));
  }

  /** Deletes whatever is no thumbnail of a stored file, and counts it. */
  async sweep(): Promise<number> {
    let removed = 0;
    for (const name of await readdir(this.#folder).catch(() => [])) {
      const id = /^(.*)\.(?:jpg|png|none)$/.exec(name)?.[1] ?? '';
      if (attempt(() => !this.services.files.get(id))) {
        await rm(join(this.#folder, name), { recursive: true }).then(
          () => removed++,
          () => undefined,
        );
      }
    }
    return removed;
  }

  stop(): void {
    unrefTimers.clear(this.#sweepTimer);
  }

  /** Null for a file that is known to have none. */
  #kept(id: string): Thumbnail | null | undefined {
    for (const [ending, mime] of endings) {
      const dataBase64 = attempt(() => readFileSync(join(this.#folder, `${id}.${ending}`), 'base64'));
      if (dataBase64) return { mime, dataBase64 };
    }
    return existsSync(join(this.#folder, `${id}.none`)) ? null : undefined;
  }

  #queued(id: string): Promise<Thumbnail | null> {
    const flight = this.#queue.run(() => this.#make(id).finally(() => this.#flights.delete(id)));
    this.#flights.set(id, flight);
    return flight;
  }

  async #make(id: string): Promise<Thumbnail | null> {
    const { db, clock, files } = this.services;
    const row = new MediaRepo(db).get(id);
    try {
      const picture = row && (await this.#askHost(row));
      if (picture === undefined || !files.get(id)) return null;
      const [ending, mime] = endings.find(([, type]) => type === picture?.mime) ?? [];
      if (!picture || !mime) return this.#keepNone(id);
      this.#write(`${id}.${ending}`, picture.data);
      return { mime, dataBase64: Buffer.from(picture.data).toString('base64') };
    } catch (error) {
      const { code } = errorData(error);
      if (code === 'bad_request') return this.#keepNone(id);
      const waitMs = ['conflict', 'timeout', 'not_found'].includes(code) ? minuteMs : 30 * minuteMs;
      keepNewest(this.#misses.set(id, clock.now() + waitMs), maxMisses);
      return null;
    }
  }

  /** Nothing when the host cannot be asked; null for a video without a frame. */
  async #askHost({ fileId, mime, kind, previewFileId }: MediaEntry) {
    const { media } = this.services.host;
    if (kind === 'image') return media?.image?.({ fileId, mime, maxPx, maxBytes });
    if (kind !== 'video' || !media?.keyframes) return undefined;
    const source = previewFileId ? { fileId: previewFileId } : { fileId, mime };
    const [frame] = (await media.keyframes({ ...source, frames: 1, edge: maxPx })).frames;
    return frame ? { mime: 'image/jpeg', data: frame.data } : null;
  }

  #keepNone(id: string): null {
    this.#write(`${id}.none`, new Uint8Array());
    return null;
  }

  #write(name: string, bytes: Uint8Array): void {
    const write = () => {
      mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
      writeBytesAtomic(join(this.#folder, name), bytes);
    };
    guarded(this.services.log, 'media thumbnail not kept', write, { name });
  }
}
