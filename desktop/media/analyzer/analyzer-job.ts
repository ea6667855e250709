import { asObject, type JsonObject } from '../../../common/json.ts';
import type { ImageSize } from '../../../machine/files/image-size.ts';
import { imageSize } from '../../../machine/files/image-size.ts';
import { sniffMime } from '../../../machine/files/sniff-mime.ts';
import type { PageAnswer } from '../../platform/shell.ts';
import { type Posted, readReport } from '../workers/serve-jobs.ts';
import { WorkerJob } from '../workers/worker-job.ts';
import { jobFailure } from './job-texts.ts';
import { analyzerLimits, type MediaTask } from './media-limits.ts';

export interface Picture extends ImageSize {
  data: Uint8Array;
  mime: string;
}

/** What the page sends, by the last part of its address. */
export type JobPosts = Record<string, (posted: Posted) => number | PageAnswer>;

export abstract class AnalyzerJob<Result = unknown> extends WorkerJob<Result> {
  abstract readonly task: MediaTask;
  /** What the page is told of its task. */
  abstract readonly spec: JsonObject;
  protected abstract readonly taskPosts: JobPosts;

  get posts(): JobPosts {
    return {
      ...this.taskPosts,
      fail: (posted) => this.refuse(asObject(readReport(posted, analyzerLimits.reportBytes)).reason),
    };
  }

  /** Ends the job for a reason, which the page may have given. */
  protected refuse(reason: unknown, status = 204): number {
    this.fail(jobFailure(this.task, reason));
    return status;
  }
}

/** Nothing unless the bytes are such a picture. */
export function readPicture(bytes: Uint8Array, types: readonly string[]): Picture | undefined {
  const data = Buffer.from(bytes);
  const mime = sniffMime(data.subarray(0, 64)) ?? '';
  const size = types.includes(mime) ? imageSize(data, mime) : undefined;
  return size && size.width > 0 && size.height > 0 ? { ...size, mime, data: new Uint8Array(bytes) } : undefined;
}
