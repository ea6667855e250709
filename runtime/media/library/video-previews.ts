import { existsSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { HostPreview } from '../../../common/desktop/host-media.ts';
import { errorData } from '../../../common/error-data.ts';
import { errorText } from '../../../common/errors.ts';
import { videoPreviewLimits } from '../../../common/media/video-preview-limits.ts';
import type { MediaEntry } from '../../../common/records/media-entry.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { hourMs, secondMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { MediaRepo } from '../media-repo.ts';
import { sha256OfFile } from '../store/file-pieces.ts';
import { FileQueue } from './file-queue.ts';

const maxConsideredAtStart = 200;

/** Has the desktop host make a small playable copy of each video that would play badly. */
export class VideoPreviews {
  readonly queue: FileQueue;
  readonly #repo: MediaRepo;
  readonly #storing = new Set<string>();

  constructor(
    private readonly services: Services,
    private readonly onPreview: (fileId: string) => void,
  ) {
    this.#repo = new MediaRepo(services.db);
    this.queue = new FileQueue(services.log, 'video preview failed', (id) => this.#make(id));
  }

  /** Whether the file is a preview that is being stored now. A preview gets no row of its own. */
  owns(fileId: string): boolean {
    return this.#storing.has(fileId);
  }

  consider(id: string): void {
    const { host, log } = this.services;
    const decide = () => {
      const video = this.#awaitingPreview(id);
      const need = video ? previewNeed(video) : 'unknown';
      if (need === 'unknown') return;
      if (need !== 'needed') this.#repo.setPreviewState(id, need);
      else if (host.media?.preview) this.queue.enqueue(id);
    };
    guarded(log, 'video preview not considered', decide, { id });
  }

  queueStored(): void {
    for (const id of this.#repo.undecidedVideos(maxConsideredAtStart)) this.consider(id);
  }

  #awaitingPreview(id: string): MediaEntry | undefined {
    const row = this.#repo.get(id);
    return row?.kind === 'video' && !row.previewFileId && this.#repo.previewState(id) !== 'failed' ? row : undefined;
  }

  async #make(id: string): Promise<void> {
    const { files, host, clock, log } = this.services;
    const video = this.#awaitingPreview(id);
    if (!video || !existsSync(await files.local(id))) return;
    const startedAt = clock.now();
    const made = await host.media?.preview?.({ fileId: id, mime: video.mime }).catch((error) => {
      const isPassing = this.queue.stopped || ['unavailable', 'conflict'].includes(errorData(error).code);
      if (!isPassing) this.#repo.setPreviewState(id, 'failed');
      log.warn(isPassing ? 'video preview not made now' : 'video preview not made', { id, error: errorText(error) });
    });
    if (!made) return;
    const named = join(dirname(made.file), previewFileName(video.name, made.mime));
    const file = await rename(made.file, named).then(
      () => named,
      () => made.file,
    );
    try {
      await this.#keep(video, { ...made, file }, startedAt);
    } finally {
      await rm(file, { force: true }).catch(() => undefined);
    }
  }

  async #keep({ fileId: id, size }: MediaEntry, { file, mime, width, height }: HostPreview, startedAt: number) {
    const { files, clock, log } = this.services;
    const previewId = await sha256OfFile(file);
    if (this.queue.stopped) return;
    if (files.get(previewId)) return this.#repo.setPreviewState(id, previewId === id ? 'light' : 'shared');
    this.#storing.add(previewId);
    try {
      // Should the link never be written, by a crash or because the video goes meanwhile, the copy is cleaned up.
      files.reclaim([previewId], clock.now() + hourMs);
      const stored = await files.putPath(file, mime);
      if (this.#repo.setPreview(id, stored.id, clock.now())) this.onPreview(id);
      log.info('video preview made', { id, from: size, to: stored.size, width, height, ms: clock.now() - startedAt });
    } finally {
      this.#storing.delete(previewId);
    }
  }
}

type VideoFacts = Pick<MediaEntry, 'size' | 'width' | 'height' | 'durationMs'>;

/** "small", "long" and "light" say why a video gets no preview. */
export function previewNeed({ size, width = 0, height = 0, durationMs = 0 }: VideoFacts) {
  const { minBytes, maxDurationMs, heavyBitrate, shortEdge, targetBitrate } = videoPreviewLimits;
  if (size < minBytes) return 'small';
  if (durationMs <= 0) return 'unknown';
  if (durationMs > maxDurationMs) return 'long';
  const bitrate = (size * 8) / (durationMs / secondMs);
  const isHeavy = bitrate > heavyBitrate || (Math.min(width, height) > shortEdge && bitrate > 1.3 * targetBitrate);
  return isHeavy ? 'needed' : 'light';
}

function previewFileName(name: string, mime: string): string {
  const stem = name.replace(/\.[a-z\d]{1,5}$/i, '').replace(/[^\p{L}\p{N} ._-]/gu, '_');
  return `${firstChars(stem.trim(), 80) || 'video'}-preview.${mime === 'video/webm' ? 'webm' : 'mp4'}`;
}
