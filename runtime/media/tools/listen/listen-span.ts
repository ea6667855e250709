import { attempt } from '../../../../common/attempt.ts';
import type { MediaPart } from '../../../../common/media/media-ref.ts';
import { parseMediaRef } from '../../../../common/media/media-ref.ts';
import { playTime } from '../../../../common/media/media-time.ts';
import type { MediaEntry } from '../../../../common/records/media-entry.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import { audioFormat } from '../../../engines/api/compatible/chat-content.ts';
import type { Services } from '../../../services.ts';
import { audioKind } from '../../audio/audio-kind.ts';
import type { DecodedAudio } from '../../audio/decode-recording.ts';
import { wavLayout } from '../../audio/read-wav.ts';
import { mp3Seconds } from '../../facts/probe-mp3.ts';

export const maxHeardMs = 5 * minuteMs;
/** The desktop host decodes a recording from its start, and no further than this. */
const maxHostMs = 30 * minuteMs;
const maxWholeBytes = 10 * mebibyte;
/** Few enough that a guessed length errs towards the dearer side. */
const guessedBytesPerSecond = 4000;

export interface ListenSpan {
  /** The file is handed over as it is. */
  original: boolean;
  startMs: number;
  maxMs: number;
  seconds: number;
}

/** The part of a recording that one call hears, or the refusal. */
export function listenSpan(
  services: Services,
  file: MediaEntry,
  { fileId, start, end }: { fileId: string; start?: number; end?: number },
): ListenSpan | string {
  const inMs = (seconds?: number) => (seconds === undefined ? undefined : Math.round(seconds * secondMs));
  const asked: MediaPart =
    (start ?? end) === undefined
      ? (parseMediaRef(fileId.toLowerCase()) ?? {})
      : { startMs: inMs(start), endMs: inMs(end) };
  const { kind, mime, name, size, durationMs } = file;
  if (
    (asked.startMs ?? asked.endMs) === undefined &&
    kind === 'audio' &&
    audioFormat(mime, name) &&
    size <= maxWholeBytes
  ) {
    return { original: true, startMs: 0, maxMs: maxHeardMs, seconds: recordingSeconds(services, file) };
  }

  const { startMs = 0, endMs = Infinity } = asked;
  const hostLeftMs = audioKind(mime, name) === 'host' ? maxHostMs - startMs : Infinity;
  if (endMs <= startMs) return 'The span ends before it starts: pass end after start (seconds).';
  if (durationMs && startMs >= durationMs)
    return `The recording is only ${playTime(durationMs)} long; start inside it.`;
  if (hostLeftMs < secondMs) {
    return 'Only the first 30 minutes of this recording can be decoded here: ask for a part that ends by 30:00 (end ≤ 1800), or send the later part as a file of its own.';
  }
  const leftMs = durationMs ? durationMs - startMs + secondMs : Infinity;
  const maxMs = Math.min(hostLeftMs, Math.max(secondMs, Math.min(maxHeardMs, endMs - startMs, leftMs)));
  return { original: false, startMs, maxMs, seconds: maxMs / secondMs };
}

/** Which part was heard, and how to hear the rest when there is one. */
export function heardFields({ mime, name }: MediaEntry, audio: DecodedAudio): { heard: string; more?: string } {
  const { startMs, samples, sampleRate, durationMs, partial } = audio;
  const endMs = startMs + Math.round((samples.length / sampleRate) * secondMs);
  const heard = `${playTime(startMs)}–${playTime(endMs)} of ${playTime(durationMs)}`;
  if (!partial) return { heard };
  const next =
    audioKind(mime, name) === 'host' && endMs >= maxHostMs - secondMs
      ? ', but later parts of it cannot be decoded here; send them as a file of their own.'
      : `: call media.listen again with start ${Math.floor(endMs / secondMs)} for the next part.`;
  return { heard, more: `The recording goes on after ${playTime(endMs)}${next}` };
}

/** Measured on the bytes, since a header can claim any length and the cost follows from it. */
function recordingSeconds({ files }: Services, { fileId, size }: MediaEntry): number {
  const bytes = attempt(() => readFileSync(files.path(fileId)));
  return (bytes && (wavSeconds(bytes) ?? mp3Seconds(bytes))) || size / guessedBytesPerSecond;
}

function wavSeconds(bytes: Buffer): number | undefined {
  const wav = attempt(() => wavLayout(bytes));
  return wav && (bytes.length - wav.dataStart) / (wav.sampleRate * wav.channels * wav.sampleBytes);
}
