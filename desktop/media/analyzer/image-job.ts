import type { Posted } from '../workers/serve-jobs.ts';
import type { WorkerJob } from '../workers/worker-job.ts';
import { AnalyzerJob, type Picture, readPicture } from './analyzer-job.ts';
import { analyzerLimits } from './media-limits.ts';
import type { ImageRequest } from './media-requests.ts';

const limits = analyzerLimits.image;

export class ImageJob extends AnalyzerJob<Picture> {
  readonly task = 'image';
  #picture?: Picture;

  constructor(
    number: number,
    file: WorkerJob['file'],
    private readonly request: ImageRequest,
  ) {
    super(number, file);
  }

  get spec() {
    const { maxPx, region, cover, maxBytes = limits.maxBytes } = this.request;
    const { mime } = this.file;
    return {
      task: this.task,
      maxPx,
      region,
      cover,
      maxBytes,
      inputBytes: limits.fileBytes,
      svg: mime === 'image/svg+xml',
      svgPx: limits.svgPx,
      opaque: mime === 'image/jpeg',
      lossless: false,
      quality: limits.quality,
    };
  }

  protected readonly taskPosts = {
    image: ({ body }: Posted) => {
      const picture = body.length <= limits.resultBytes && readPicture(body, ['image/jpeg', 'image/png']);
      if (!picture || Math.max(picture.width, picture.height) > this.request.maxPx) return this.refuse('encode', 400);
      this.#picture = picture;
      return 204;
    },
    done: () => {
      if (!this.#picture) return this.refuse('encode');
      this.succeed(this.#picture);
      return 204;
    },
  };
}
