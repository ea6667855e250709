import { OstrelError } from '../../../common/errors.ts';
import { content, type Posted, readReport } from '../workers/serve-jobs.ts';
import type { WorkerJob } from '../workers/worker-job.ts';
import { AnalyzerJob, type Picture, readPicture } from './analyzer-job.ts';
import { analyzerLimits } from './media-limits.ts';
import type { KeyframesRequest } from './media-requests.ts';
import { type KeyframePick, pickKeyframes, readSamplesReport } from './pick-keyframes.ts';

interface VideoFacts {
  durationMs: number;
  width: number;
  height: number;
}

export interface Keyframes extends VideoFacts {
  frames: (KeyframePick & Picture)[];
}

const limits = analyzerLimits.keyframes;

export class KeyframesJob extends AnalyzerJob<Keyframes> {
  readonly task = 'keyframes';
  readonly #edge: number;
  readonly #frames: Keyframes['frames'] = [];
  /** The wanted frames that have not come yet, by their time. */
  #wanted = new Map<number, KeyframePick>();
  #facts?: VideoFacts;

  constructor(
    number: number,
    file: WorkerJob['file'],
    private readonly request: KeyframesRequest,
  ) {
    super(number, file);
    this.#edge = request.edge ?? limits.maxEdge;
  }

  get spec() {
    return {
      task: this.task,
      edge: this.#edge,
      // A thumbnail's one frame comes from the beginning.
      samples: Math.min(limits.samples, Math.max(8, 4 * this.request.frames)),
      grid: 24,
      quality: 0.82,
      waitMs: 1500,
      lookMs: 80,
      budgetMs: 4000,
      deadlineMs: 25_000,
    };
  }

  protected readonly taskPosts = {
    samples: (posted: Posted) => this.#takeSamples(readReport(posted, analyzerLimits.reportBytes)),
    frame: (posted: Posted) => this.#takeFrame(posted),
    done: () => {
      if (this.#facts && this.#frames.length > 0) {
        this.succeed({ ...this.#facts, frames: this.#frames.sort((a, b) => a.atMs - b.atMs) });
      } else this.fail(new OstrelError('unavailable', 'No frame could be taken from this video.'));
      return 204;
    },
  };

  #takeSamples(report: unknown) {
    const read = readSamplesReport(report);
    if (!read || this.#facts) return this.refuse('decode', 400);
    const { samples, ...facts } = read;
    const picks = pickKeyframes(samples, this.request.frames);
    this.#facts = facts;
    this.#wanted = new Map(picks.map((pick) => [pick.atMs, pick]));
    return content('application/json', JSON.stringify({ times: picks.map(({ atMs }) => atMs) }));
  }

  #takeFrame({ at, body }: Posted): number {
    const pick = /^\d{1,9}$/.test(at) ? this.#wanted.get(Number(at)) : undefined;
    if (!pick) return 409;
    this.#wanted.delete(pick.atMs);
    const picture = body.length <= limits.frameBytes ? readPicture(body, ['image/jpeg']) : undefined;
    if (!picture || Math.max(picture.width, picture.height) > this.#edge) return this.refuse('encode', 400);
    this.#frames.push({ ...pick, ...picture });
    return 204;
  }
}
