import { OstrelError } from '../../common/errors.ts';
import { keepNewest } from '../../common/keep-newest.ts';
import { SerialQueue } from '../../common/serial-queue.ts';
import { mebibyte } from '../../common/sizes.ts';
import { minuteMs, secondMs } from '../../common/time/durations.ts';

export const maxUtteranceBytes = 4 * mebibyte;
/** The span of a colleague's budget, and how long a recording waits to be transcribed. */
export const speechWindowMs = 10 * minuteMs;
const maxUploads = 120;
const maxBytes = 24 * mebibyte;
const maxRemembered = 24;
const maxPeopleHearing = 8;

/** Keeps colleagues' devices from flooding the runtime with speech. A restart forgets it all. */
export class SpeechLimits {
  readonly #sent = new Map<string, { at: number; bytes: number }[]>();
  /** For each colleague, when each recording came that may still be transcribed. */
  readonly #recordings = new Map<string, Map<string, number>>();
  /** The colleagues whose transcription runs or waits. */
  readonly #hearing = new Set<string>();
  readonly #queue = new SerialQueue();

  /** Refuses an upload that is over the budget, and counts any other. */
  admit(personId: string, bytes: number, now: number): void {
    const recent = this.#sent.get(personId)?.filter(({ at }) => Math.abs(now - at) <= speechWindowMs) ?? [];
    if (recent.length >= maxUploads || recent.reduce((sum, upload) => sum + upload.bytes, bytes) > maxBytes) {
      throw new OstrelError('rate_limited', 'Too much speech was sent in a short time. Wait a few minutes.', {
        retryAfterMs: Math.max(secondMs, (recent[0]?.at ?? now) + speechWindowMs - now),
      });
    }
    this.#sent.set(personId, [...recent, { at: now, bytes }]);
  }

  note(personId: string, fileId: string, now: number): void {
    const recordings = this.#recordings.get(personId) ?? new Map<string, number>();
    recordings.delete(fileId);
    keepNewest(recordings.set(fileId, now), maxRemembered);
    this.#recordings.set(personId, recordings);
  }

  has(personId: string, fileId: string, now: number): boolean {
    const at = this.#recordings.get(personId)?.get(fileId);
    return at !== undefined && Math.abs(now - at) <= speechWindowMs;
  }

  /** A recording is transcribed once. */
  take(personId: string, fileId: string, now: number): boolean {
    return this.has(personId, fileId, now) && this.#recordings.get(personId)?.delete(fileId) === true;
  }

  refuseBusy(personId: string): void {
    if (!this.#hearing.has(personId)) return;
    throw new OstrelError('conflict', 'Your last recording is still being transcribed. Try again in a moment.');
  }

  /** Colleagues' transcriptions run one after another. */
  async hear<Result>(personId: string, job: () => Promise<Result>): Promise<Result> {
    this.refuseBusy(personId);
    if (this.#hearing.size >= maxPeopleHearing) {
      throw new OstrelError('conflict', 'Many recordings are being transcribed right now. Try again in a moment.');
    }
    this.#hearing.add(personId);
    return this.#queue.run(job).finally(() => this.#hearing.delete(personId));
  }
}
