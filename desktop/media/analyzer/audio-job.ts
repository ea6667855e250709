import { asObject } from '../../../common/json.ts';
import { type Posted, readReport } from '../workers/serve-jobs.ts';
import type { WorkerJob } from '../workers/worker-job.ts';
import { AnalyzerJob } from './analyzer-job.ts';
import { analyzerLimits } from './media-limits.ts';
import type { AudioRequest } from './media-requests.ts';

export interface DecodedSound {
  sampleRate: number;
  /** 16-bit little-endian mono. */
  pcm: Uint8Array;
  durationMs: number;
  startMs: number;
  partial: boolean;
}

const limits = analyzerLimits.audio;
const bytesPerMs = (limits.rate * 2) / 1000;
/** Their beginning can be decoded without the rest. */
const streamed = ['audio/mpeg', 'audio/ogg', 'audio/webm', 'video/webm', 'audio/wav', 'audio/flac', 'audio/aac'];

export class AudioJob extends AnalyzerJob<DecodedSound> {
  readonly task = 'audio';
  readonly #chunks: Uint8Array[] = [];
  #bytes = 0;

  constructor(
    number: number,
    file: WorkerJob['file'],
    private readonly request: AudioRequest,
  ) {
    super(number, file);
  }

  get spec() {
    const { startMs, maxMs } = this.request;
    const { rate, inputBytes, wholeMs, marginMs, metaMs, chunkBytes } = limits;
    const { size, mime } = this.file;
    const stream = streamed.includes(mime);
    return { task: this.task, rate, startMs, maxMs, size, inputBytes, wholeMs, stream, marginMs, metaMs, chunkBytes };
  }

  protected readonly taskPosts = {
    pcm: ({ at, body }: Posted) => {
      if (at !== String(this.#bytes)) return 409;
      const isTooMuch = this.#bytes + body.length > this.request.maxMs * bytesPerMs + 2;
      if (body.length === 0 || body.length % 2 || body.length > limits.chunkBytes || isTooMuch) {
        return this.refuse('decode', 400);
      }
      this.#chunks.push(body);
      this.#bytes += body.length;
      return 204;
    },
    done: (posted: Posted) => {
      const sound = this.#result(readReport(posted, 1024));
      if (!sound) return this.refuse('decode');
      if (sound.durationMs === 0) return this.refuse('no-audio');
      this.succeed(sound);
      return 204;
    },
  };

  #result(report: unknown): DecodedSound | undefined {
    const { durationMs: reported, partial = false } = asObject(report);
    if (typeof reported !== 'number' || !(reported >= 0 && reported <= limits.maxDurationMs)) return undefined;
    if (typeof partial !== 'boolean') return undefined;
    const { startMs } = this.request;
    const endMs = startMs + this.#bytes / bytesPerMs;
    const durationMs = this.#bytes > 0 ? Math.max(reported, Math.ceil(endMs)) : reported;
    return {
      sampleRate: limits.rate,
      pcm: new Uint8Array(Buffer.concat(this.#chunks)),
      durationMs,
      startMs,
      partial: partial || endMs + 100 < durationMs,
    };
  }
}
