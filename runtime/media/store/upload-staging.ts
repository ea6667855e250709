import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { isId } from '../../../common/ids.ts';
import { type ChunkReceipt, uploadLimits } from '../../../common/methods/files.ts';
import { SerialQueue } from '../../../common/serial-queue.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { readFile, truncate } from '../../../machine/files/open-file.ts';
import { safeFileName } from '../../../machine/files/safe-file-name.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { removeStale } from '../clean-up/remove-stale.ts';
import { appendPiece } from './file-pieces.ts';
import { storeUpload } from './store-upload.ts';

const maxOpen = 32;
const maxIdleMs = 30 * minuteMs;
const sweepEveryMs = 10 * minuteMs;

export interface UploadChunk {
  uploadId: string;
  index: number;
  bytes: Uint8Array;
  final: boolean;
  name: string;
  mime?: string;
  /** Whoever began an upload is the only one who may go on with it. */
  owner: string;
}

interface Upload extends Pick<UploadChunk, 'uploadId' | 'name' | 'mime' | 'owner'> {
  next: number;
  received: number;
  touchedAt: number;
  /** Its chunks are applied one after the other. */
  queue: SerialQueue;
}

/** Colleagues have a staging of their own, so that their uploads cannot crowd out the owner's. */
export function buildUploadStagings(
  services: Pick<Services, 'clock' | 'log' | 'paths' | 'files'>,
): Record<'own' | 'people', UploadStaging> {
  const { temp } = services.paths;
  return { own: new UploadStaging(services, temp), people: new UploadStaging(services, join(temp, 'people')) };
}

/** Collects the chunks of uploads and stores each finished file. After a restart every upload starts anew. */
export class UploadStaging {
  readonly #root: string;
  readonly #open = new Map<string, Upload>();
  /** By upload, its last chunk and what that was answered: when the answer is lost, the chunk comes again. */
  readonly #finished = new Map<string, Pick<UploadChunk, 'index' | 'owner'> & { receipt: ChunkReceipt; at: number }>();
  #sweptAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly services: Pick<Services, 'files' | 'clock' | 'log'>,
    temp: string,
  ) {
    this.#root = join(temp, 'uploads');
  }

  async chunk(chunk: UploadChunk): Promise<ChunkReceipt> {
    if (!isId(chunk.uploadId, 'up')) rejectParam('uploadId', 'an upload id');
    if (chunk.bytes.length > uploadLimits.chunkBytes) throwBadRequest('Upload chunks must be at most 4 MB.');
    const now = this.services.clock.now();
    await this.#dropStale(now);
    const open = this.#open.get(chunk.uploadId);
    // A first chunk begins an upload, also under an id that a script has used before.
    if (!open && chunk.index !== 0) return this.#answered(chunk) ?? refuseExpired(chunk.uploadId);
    const upload = open ?? this.#begin(chunk);
    if (upload.owner !== chunk.owner) throw new OstrelError('forbidden', 'This upload belongs to another device.');
    upload.touchedAt = now;
    return upload.queue.run(() => this.#apply(upload, chunk));
  }

  #begin({ uploadId, name, mime, owner }: UploadChunk): Upload {
    if (this.#open.size >= maxOpen) {
      throw new OstrelError('rate_limited', 'Too many uploads at once. Try again shortly.', { retryAfterMs: 5000 });
    }
    const upload = { uploadId, name, mime, owner, next: 0, received: 0, touchedAt: 0, queue: new SerialQueue() };
    this.#open.set(uploadId, upload);
    return upload;
  }

  #answered({ uploadId, index, owner }: UploadChunk): ChunkReceipt | undefined {
    const last = this.#finished.get(uploadId);
    return last?.index === index && last.owner === owner ? last.receipt : undefined;
  }

  async #apply(upload: Upload, chunk: UploadChunk): Promise<ChunkReceipt> {
    const { index, bytes, final } = chunk;
    const { uploadId, next: expected } = upload;
    if (this.#open.get(uploadId) !== upload) return this.#answered(chunk) ?? refuseExpired(uploadId);
    if (index !== expected) {
      throw new OstrelError('conflict', `Expected chunk ${expected}.`, { details: { uploadId, expected } });
    }
    if (upload.received + bytes.length > uploadLimits.totalBytes) {
      await this.#end(upload);
      throwBadRequest('Uploads can be at most 300 MB.');
    }
    const path = await this.#append(upload, bytes);
    const { received, name, mime } = upload;
    if (!final) return { received };
    const { files, clock } = this.services;
    try {
      const isSmall = received <= uploadLimits.singleBytes;
      const store = async () =>
        isSmall ? files.put(await readFile(path), name, mime) : files.putPath(path, mime, name);
      const receipt = { received, file: await storeUpload(this.services, store) };
      this.#finished.set(uploadId, { index, owner: upload.owner, receipt, at: clock.now() });
      return receipt;
    } finally {
      await this.#end(upload);
    }
  }

  async #append(upload: Upload, bytes: Uint8Array): Promise<string> {
    const folder = join(this.#root, upload.uploadId);
    const path = join(folder, safeFileName(upload.name));
    if (upload.next === 0) {
      // A run before this one may have left chunks under the same id.
      await rm(folder, { recursive: true, force: true });
      await mkdir(folder, { recursive: true, mode: 0o700 });
    }
    await appendPiece(path, upload.received, bytes).catch(async (error) => {
      await truncate(path, upload.received).catch(() => {});
      throw error;
    });
    upload.next++;
    upload.received += bytes.length;
    return path;
  }

  async #end(upload: Upload): Promise<void> {
    const { uploadId } = upload;
    if (this.#open.get(uploadId) !== upload) return;
    const remove = () => rm(join(this.#root, uploadId), { recursive: true, force: true });
    await guardedAsync(this.services.log, 'upload temp cleanup failed', remove, { uploadId });
    this.#open.delete(uploadId);
  }

  async #dropStale(now: number): Promise<void> {
    const before = now - maxIdleMs;
    if (Math.abs(now - this.#sweptAt) >= sweepEveryMs) {
      this.#sweptAt = now;
      const sweep = () => removeStale(this.#root, { before, concerns: ({ name }) => !this.#open.has(name) });
      void guardedAsync(this.services.log, 'upload temp cleanup failed', sweep);
    }
    for (const [uploadId, { at }] of this.#finished) if (at < before) this.#finished.delete(uploadId);
    const idle = [...this.#open.values()].filter(({ touchedAt }) => touchedAt < before);
    await Promise.all(idle.map((upload) => upload.queue.run(() => this.#end(upload))));
  }
}

function refuseExpired(uploadId: string): never {
  const details = { uploadId, expected: 0 };
  throw new OstrelError('not_found', 'This upload expired or never started. Start it again.', { details });
}
