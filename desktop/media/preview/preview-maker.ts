import { randomBytes } from 'node:crypto';
import { mkdir, open, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { isGiven, type JsonObject } from '../../../common/json.ts';
import { videoPreviewLimits } from '../../../common/media/video-preview-limits.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { storedFilePath } from '../../../machine/files/stored-file-path.ts';
import type { PageRequest } from '../../platform/shell.ts';
import { readFileId, typeOf } from '../analyzer/media-requests.ts';
import { jobAddress, type Posted, serveJob } from '../workers/serve-jobs.ts';
import { appCloses, type WorkerOptions, WorkerWindow } from '../workers/worker-window.ts';
import { type MadePreview, PreviewJob } from './preview-job.ts';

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
