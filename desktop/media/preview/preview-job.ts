import type { FileHandle } from 'node:fs/promises';
import { type ErrorCode, OstrelError } from '../../../common/errors.ts';
import { asObject, type JsonObject } from '../../../common/json.ts';
import { videoPreviewLimits } from '../../../common/media/video-preview-limits.ts';
import { hasMark } from '../../../machine/files/byte-marks.ts';
import { isWhole } from '../analyzer/pick-keyframes.ts';
import { type Posted, readReport } from '../workers/serve-jobs.ts';
import { WorkerJob } from '../workers/worker-job.ts';

export interface MadePreview {
  file: string;
  size: number;
  width: number;
  height: number;
  durationMs: number;
  mime: string;
}

const leastBytes = 512;
const maxSide = 8192;
const maxReportedMs = videoPreviewLimits.maxDurationMs + 60_000;
const reportBytes = 16 * 1024;

const failures: Record<string, [code: ErrorCode, text: string]> = {
  decode: ['bad_request', 'This video cannot be converted here: its format is not supported, or the file is damaged.'],
  'no-video': ['bad_request', 'This file has no picture, only sound.'],
  'too-long': ['bad_request', 'This video is too long for a preview.'],
  'no-encoder': ['unavailable', 'This PC cannot encode video.'],
  audio: ['bad_request', 'The sound of this video cannot be converted here.'],
  encode: ['bad_request', 'The preview could not be written.'],
};

/** A conversion whose page writes its file from front to back. */
export class PreviewJob extends WorkerJob<MadePreview> {
  #written = 0;
  #busy = false;
  /** What the page said of its failure. */
  detail = '';

  constructor(
    number: number,
    file: WorkerJob['file'],
    private readonly output: { path: string; handle: FileHandle },
  ) {
    super(number, file);
  }

  refuse(reason: unknown, status = 204): number {
    const known = typeof reason === 'string' && Object.hasOwn(failures, reason) ? reason : 'decode';
    const [code, text] = failures[known] ?? ['internal', known];
    this.fail(new OstrelError(code, text));
    return status;
  }

  takeFailure(posted: Posted): number {
    const { reason, detail } = asObject(readReport(posted, reportBytes));
    this.detail = String(detail ?? '').slice(0, 500);
    return this.refuse(reason);
  }

  async write({ at, body }: Posted): Promise<number> {
    if (!/^\d{1,12}$/.test(at) || Number(at) !== this.#written || this.#busy) return 409;
    const { chunkBytes, maxOutputBytes } = videoPreviewLimits;
    const { length } = body;
    if (length === 0 || length > chunkBytes || this.#written + length > maxOutputBytes) {
      return this.refuse('encode', 400);
    }
    this.#busy = true;
    try {
      await this.output.handle.writeFile(body);
      this.#written += length;
      return 204;
    } catch {
      // Of a full disk, so the runtime tries again later.
      this.fail(new OstrelError('unavailable', 'The preview could not be written.'));
      return 500;
    } finally {
      this.#busy = false;
    }
  }

  async finish(posted: Posted): Promise<number> {
    const report = readMade(asObject(readReport(posted, reportBytes)), this.#written);
    if (!report || this.#busy || !(await this.#hasMarkOf(report.mime))) return this.refuse('encode', 400);
    if (this.settled) return 410;
    this.succeed({ file: this.output.path, ...report });
    return 204;
  }

  async #hasMarkOf(mime: string): Promise<boolean> {
    const head = Buffer.alloc(8);
    await this.output.handle.read(head, 0, 8, 0).catch(() => {});
    return mime === 'video/mp4' ? hasMark(head, 'ftyp', 4) : hasMark(head, '\x1a\x45\xdf\xa3');
  }
}

function readMade({ mime, width, height, durationMs, size }: JsonObject, written: number) {
  if (mime !== 'video/mp4' && mime !== 'video/webm') return undefined;
  if (!isWhole(width, 1, maxSide) || !isWhole(height, 1, maxSide)) return undefined;
  if (!isWhole(durationMs, 1, maxReportedMs) || size !== written || written < leastBytes) return undefined;
  if (Math.min(width, height) > videoPreviewLimits.shortEdge) return undefined;
  return { mime, width, height, durationMs, size: written };
}
