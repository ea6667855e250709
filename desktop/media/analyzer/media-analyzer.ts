import { stat } from 'node:fs/promises';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { imageSize } from '../../../machine/files/image-size.ts';
import { readHead } from '../../../machine/files/read-window.ts';
import { sniffMime } from '../../../machine/files/sniff-mime.ts';
import { storedFilePath } from '../../../machine/files/stored-file-path.ts';
import type { PageRequest } from '../../platform/shell.ts';
import { jobAddress, type Posted, serveJob } from '../workers/serve-jobs.ts';
import type { WorkerJob } from '../workers/worker-job.ts';
import { appCloses, type WorkerOptions, WorkerWindow } from '../workers/worker-window.ts';
import type { AnalyzerJob, Picture } from './analyzer-job.ts';
import { AudioJob, type DecodedSound } from './audio-job.ts';
import { ImageJob } from './image-job.ts';
import { jobTexts } from './job-texts.ts';
import { type Keyframes, KeyframesJob } from './keyframes-job.ts';
import { analyzerLimits, type MediaTask } from './media-limits.ts';
import { readAudioRequest, readImageRequest, readKeyframesRequest } from './media-requests.ts';

const unknownType = 'application/octet-stream';

interface AnalyzerOptions extends WorkerOptions {
  blobsDir: string;
  /** What runs in the page. */
  script(): Promise<string>;
  timeoutMs?: number;
}

interface Order<Result> {
  task: MediaTask;
  fileId: string;
  /** May refuse the file. */
  type(path: string, size: number): Promise<string>;
  job(number: number, file: WorkerJob['file']): AnalyzerJob<Result>;
}

const host = 'media-analyzer';
const actions = ['samples', 'frame', 'pcm', 'image', 'done', 'fail'];
const pass = (action: string) => [
  action,
  (job: AnalyzerJob, posted: Posted) => (Object.hasOwn(job.posts, action) && job.posts[action]?.(posted)) || 404,
];

/** Takes frames from videos, decodes sound and prepares pictures, in an unseen page of the browser. */
export class MediaAnalyzer {
  readonly #window: WorkerWindow;
  readonly #accepted = { keyframes: 0, audio: 0, image: 0 };
  #lastNumber = 0;
  #running?: AnalyzerJob;

  constructor(private readonly options: AnalyzerOptions) {
    this.#window = new WorkerWindow(options, {
      serve: this.serve,
      openFailed: 'The media reader could not be opened.',
      gone: () => this.#running?.fail(new OstrelError('unavailable', jobTexts[this.#running.task].gone)),
    });
  }

  get windowOpen(): boolean {
    return this.#window.windowOpen;
  }

  readonly serve = (request: PageRequest) =>
    serveJob<AnalyzerJob>(
      {
        host,
        script: { path: '/analyze.js', read: this.options.script },
        running: () => this.#running,
        spec: (job) => job.spec,
        posts: Object.fromEntries(actions.map(pass)),
      },
      request,
    );

  async analyze(args: JsonObject): Promise<Keyframes> {
    const request = readKeyframesRequest(args);
    return this.#enqueue({
      task: 'keyframes',
      fileId: request.fileId,
      type: (path) => recordingType(path, request.mime),
      job: (number, file) => new KeyframesJob(number, file, request),
    });
  }

  async audio(args: JsonObject): Promise<DecodedSound> {
    const request = readAudioRequest(args);
    return this.#enqueue({
      task: 'audio',
      fileId: request.fileId,
      type: (path) => recordingType(path, request.mime),
      job: (number, file) => new AudioJob(number, file, request),
    });
  }

  async image(args: JsonObject): Promise<Picture> {
    const request = readImageRequest(args);
    return this.#enqueue({
      task: 'image',
      fileId: request.fileId,
      type: (path, size) => pictureType(path, size, request.mime),
      job: (number, file) => new ImageJob(number, file, request),
    });
  }

  dispose(): void {
    this.#window.dispose();
    this.#running?.fail(appCloses());
  }

  async #enqueue<Result>(order: Order<Result>): Promise<Result> {
    const { task } = order;
    if (this.#window.disposed) throw appCloses();
    if (this.#accepted[task] > analyzerLimits[task].waiting) throw new OstrelError('conflict', jobTexts[task].busy);
    this.#accepted[task]++;
    return this.#window.enqueue(() => this.#run(order)).finally(() => this.#accepted[task]--);
  }

  async #run<Result>({ task, fileId, type, job: make }: Order<Result>): Promise<Result> {
    const texts = jobTexts[task];
    const path = storedFilePath(this.options.blobsDir, fileId);
    const size = (await stat(path).catch(() => undefined))?.size;
    if (size === undefined) throw new OstrelError('not_found', texts.missing);
    const job = make(++this.#lastNumber, { path, size, mime: await type(path, size) });
    // A slow start of the browser takes nothing from the job's time.
    await this.#window.window();
    const jobMs = this.options.timeoutMs ?? analyzerLimits[task].jobMs;
    const { timers } = this.#window;
    const slow = `${texts.slow} ${Math.round(jobMs / secondMs)} s.`;
    const timer = timers.set(() => job.fail(new OstrelError('timeout', slow)), jobMs);
    this.#running = job;
    try {
      this.#window.load(jobAddress(host, job), texts.start).catch((error) => job.fail(error));
      return await job.outcome;
    } catch (error) {
      this.#window.close();
      throw error;
    } finally {
      timers.clear(timer);
      this.#running = undefined;
      job.end();
    }
  }
}

async function recordingType(path: string, given: string | undefined): Promise<string> {
  return given ?? sniffMime(await readHead(path, 64)) ?? unknownType;
}

/** Refuses a picture that would only break the page. */
async function pictureType(path: string, size: number, given: string | undefined): Promise<string> {
  const { fileBytes, pixels, headBytes } = analyzerLimits.image;
  if (size > fileBytes) {
    throwBadRequest(`This image file is over ${fileBytes / mebibyte} MB, too large to prepare here.`);
  }
  const head = await readHead(path, headBytes);
  const sniffed = sniffMime(head);
  const type = (sniffed?.startsWith('image/') ? sniffed : given) ?? unknownType;
  if (/^image\/hei[cf]/.test(type)) {
    throwBadRequest('HEIC/HEIF photos cannot be read here. Send the photo as JPEG or PNG instead.');
  }
  const { width = 0, height = 0 } = imageSize(head, type) ?? {};
  if (width * height > pixels) {
    throwBadRequest(`This image has over ${pixels / 1_000_000} megapixels, too large to prepare here.`);
  }
  return type;
}
