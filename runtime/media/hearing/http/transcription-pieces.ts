import { throwBadRequest } from '../../../../common/errors.ts';
import { baseType } from '../../../../common/media/mime-type.ts';
import type { HeardInPart } from '../../../../common/records/hearing.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import type { Sound } from '../../../../common/sound/pcm.ts';
import { minuteMs, secondMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';
import { canDecode, hostDecodesAudio } from '../../audio/audio-kind.ts';
import { decodeRecording } from '../../audio/decode-recording.ts';
import { soundFile } from '../../audio/wav-file.ts';
import { worded } from '../hearing-errors.ts';
import { maxUploadBytes, uploadExtension } from './upload-format.ts';

export interface AudioPiece {
  bytes: Uint8Array;
  mime: string;
  name: string;
}

export interface AudioPieces {
  count: number;
  /** Made when it is asked for. */
  piece(index: number): AudioPiece;
  partial?: HeardInPart;
}

type UploadPlan = 'raw' | 'decoded';

const tooLargeText = 'Recordings for transcription must be smaller than 25 MB.';
const quietSearchMs = 10 * secondMs;
const quietWindowMs = 50;

export function transcriptionPlan(services: Services, { size, mime, name }: StoredFile): UploadPlan {
  if (size === 0) throwBadRequest('The recording is empty. Record again.');
  const format = uploadExtension(mime, name);
  if (format && size <= maxUploadBytes) return 'raw';
  if (canDecode(mime, name, hostDecodesAudio(services))) return 'decoded';
  throwBadRequest(
    format ? tooLargeText : 'This recording format cannot be transcribed (use webm, ogg, m4a, mp3, wav or flac).',
  );
}

export async function transcriptionPieces(
  services: Services,
  { id, mime, name }: StoredFile,
  plan: UploadPlan,
  pieceMs = 10 * minuteMs,
): Promise<AudioPieces> {
  if (plan === 'decoded') return decodedPieces(services, id, pieceMs);
  const bytes = await services.files.read(id);
  if (bytes.length > maxUploadBytes) throwBadRequest(tooLargeText);
  const type = baseType(mime) || 'application/octet-stream';
  return { count: 1, piece: () => ({ bytes, mime: type, name: `dictation.${uploadExtension(mime, name)}` }) };
}

/** Where each piece ends: at the quietest place shortly before it is full, so that no word is cut. */
export function quietSplitPoints({ samples, sampleRate }: Sound, pieceMs: number): number[] {
  const samplesOf = (ms: number) => Math.max(1, Math.round((ms * sampleRate) / 1000));
  const [length, window] = [samplesOf(pieceMs), samplesOf(quietWindowMs)];
  const span = Math.min(samplesOf(quietSearchMs), Math.floor(length / 4));
  const cuts: number[] = [];
  for (let from = 0; samples.length - from > length; cuts.push(from)) {
    const full = from + length;
    let least = Number.POSITIVE_INFINITY;
    from = full;
    for (let start = full - span; start <= full - window; start += window) {
      const energy = samples.subarray(start, start + window).reduce((sum, sample) => sum + sample * sample, 0);
      if (energy < least) [least, from] = [energy, start + Math.floor(window / 2)];
    }
  }
  return [...cuts, samples.length];
}

async function decodedPieces(services: Services, fileId: string, pieceMs: number): Promise<AudioPieces> {
  const sound = await decodeRecording(services, fileId).catch((error) => {
    throw worded(error, 'This recording could not be decoded on this PC.');
  });
  const { samples, sampleRate, durationMs } = sound;
  const cuts = quietSplitPoints(sound, pieceMs);
  return {
    count: cuts.length,
    piece: (index) => ({
      bytes: soundFile(samples.subarray(cuts[index - 1] ?? 0, cuts[index]), sampleRate),
      mime: 'audio/wav',
      name: cuts.length === 1 ? 'dictation.wav' : `dictation-${index + 1}.wav`,
    }),
    ...(sound.partial && { partial: { heardMs: (samples.length / sampleRate) * 1000, durationMs } }),
  };
}
