import { randomBytes } from 'node:crypto';
import { type FileHandle, mkdir, open, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { type ErrorCode, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asObject, isGiven, type JsonObject } from '../../../common/json.ts';
import { videoPreviewLimits } from '../../../common/media/video-preview-limits.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { hasMark } from '../../../machine/files/byte-marks.ts';
import { storedFilePath } from '../../../machine/files/stored-file-path.ts';
import type { PageRequest } from '../../platform/shell.ts';
import { readFileId, typeOf } from '../analyzer/media-requests.ts';
import { isWhole } from '../analyzer/pick-keyframes.ts';
import { jobAddress, type Posted, readReport, serveJob } from '../workers/serve-jobs.ts';
import { WorkerJob } from '../workers/worker-job.ts';
import { appCloses, type WorkerOptions, WorkerWindow } from '../workers/worker-window.ts';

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

interface PreviewOptions extends WorkerOptions {
  blobsDir: string;
  /** Where the previews are written; the runtime takes them from there. */
  dir: string;
  script(): Promise<string>;
  log(line: string): void;
  timeoutMs?: number;
  stallMs?: number;
}

const host = 'media-preview';
const staleMs = 6 * hourMs;
const temporaryName = /^preview-[0-9a-f]{16}\.tmp$/;

/** Makes light copies of stored videos in an unseen page of the browser. */
export class PreviewMaker {
  readonly #window: WorkerWindow;
  #accepted = 0;
  #lastNumber = 0;
  #swept = false;
  #running?: PreviewJob;
  #touch = () => {};

  constructor(private readonly options: PreviewOptions) {
    this.#window = new WorkerWindow(options, {
      serve: this.serve,
      openFailed: 'The preview maker could not be opened.',
      gone: () => {
        const text = 'The preview maker stopped; the file may be damaged or too large for the memory left.';
        this.#running?.fail(new OstrelError('unavailable', text));
      },
    });
  }

  get windowOpen(): boolean {
    return this.#window.windowOpen;
  }

  readonly serve = (request: PageRequest) =>
    serveJob<PreviewJob>(
      {
        host,
        script: { path: '/page.js', read: this.options.script },
        running: () => this.#running,
        spec: ({ file }) => ({ ...videoPreviewLimits, size: file.size, mime: file.mime }),
        posts: {
          out: (job, posted: Posted) => job.write(posted),
          progress: () => 204,
          done: (job, posted) => job.finish(posted),
          fail: (job, posted) => job.takeFailure(posted),
        },
        onRequest: () => this.#touch(),
      },
      request,
    );

  async preview({ fileId, mime }: JsonObject): Promise<MadePreview> {
    const id = readFileId(fileId, 'A preview needs the id of a stored video.');
    const type = typeOf(mime, ['video']);
    if (isGiven(mime) && !type) throwBadRequest('A preview is made of a video.');
    if (this.#window.disposed) throw appCloses();
    if (this.#accepted > videoPreviewLimits.waiting) {
      throw new OstrelError('conflict', 'Several previews are being made already. Try again later.');
    }
    this.#accepted++;
    return this.#window.enqueue(() => this.#run(id, type ?? 'video/mp4')).finally(() => this.#accepted--);
  }

  dispose(): void {
    this.#window.dispose();
    this.#running?.fail(appCloses());
  }

  async #run(fileId: string, mime: string): Promise<MadePreview> {
    const { blobsDir, dir, log } = this.options;
    const path = storedFilePath(blobsDir, fileId);
    const size = (await stat(path).catch(() => undefined))?.size;
    if (size === undefined) throw new OstrelError('not_found', 'The video is not in the file store on this PC.');
    await mkdir(dir, { recursive: true, mode: 0o700 });
    await this.#sweep();
    const output = join(dir, `preview-${randomBytes(8).toString('hex')}.tmp`);
    const handle = await open(output, 'wx+', 0o600);
    const job = new PreviewJob(++this.#lastNumber, { path, size, mime }, { path: output, handle });
    const stopTimers = this.#limit(job);
    this.#running = job;
    let isMade = false;
    try {
      this.#window.load(jobAddress(host, job), 'The preview maker did not start.').catch((error) => job.fail(error));
      const made = await job.outcome;
      isMade = true;
      return made;
    } catch (error) {
      if (job.detail) log(`video preview failed at ${job.detail}`);
      this.#window.close();
      throw error;
    } finally {
      stopTimers();
      this.#running = undefined;
      job.end();
      await handle.close();
      if (!isMade) await rm(output, { force: true });
    }
  }

  /** Ends a job that takes too long, or whose page is silent. */
  #limit(job: PreviewJob): () => void {
    const { timeoutMs = videoPreviewLimits.jobMs, stallMs = videoPreviewLimits.stallMs } = this.options;
    const { timers } = this.#window;
    const end = (text: string) => () => job.fail(new OstrelError('timeout', text));
    const tooLong = `Making the preview took longer than ${Math.round(timeoutMs / minuteMs)} minutes.`;
    const silent = `The preview made no progress for ${Math.round(stallMs / secondMs)} s.`;
    const whole = timers.set(end(tooLong), timeoutMs);
    let stall: unknown;
    this.#touch = () => {
      timers.clear(stall);
      stall = timers.set(end(silent), stallMs);
    };
    this.#touch();
    return () => {
      this.#touch = () => {};
      timers.clear(whole);
      timers.clear(stall);
    };
  }

  /** Deletes what a crash left behind, once. */
  async #sweep(): Promise<void> {
    if (this.#swept) return;
    this.#swept = true;
    const { dir } = this.options;
    for (const name of (await readdir(dir).catch(() => [])).filter((one) => temporaryName.test(one))) {
      const changedAt = (await stat(join(dir, name)).catch(() => undefined))?.mtimeMs ?? Number.POSITIVE_INFINITY;
      if (Date.now() - changedAt > staleMs) await rm(join(dir, name), { force: true }).catch(() => {});
    }
  }
}

interface MadePreview {
  file: string;
  size: number;
  width: number;
  height: number;
  durationMs: number;
  mime: string;
}

/** A conversion whose page writes its file from front to back. */
class PreviewJob extends WorkerJob<MadePreview> {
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
