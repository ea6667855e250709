import { clamp } from '../../../../common/clamp.ts';
import type { RecordingKind } from '../devices/recording-kind.ts';
import { type StreamRecorder, WavRecorder } from './wav-recorder.ts';

const videoTypes = ['video/webm;codecs=vp8,opus', 'video/webm;codecs=vp9,opus', 'video/webm', 'video/mp4'];
/** A film with less is no pleasure to look at. */
const leastVideoBits = 1_000_000;
const usualVideoBits = 2_500_000;
/** The encoder may go over what it is told. */
const filledShare = 0.8;

/** Records a film so that the longest one that is wanted still fits. */
export function makeRecorder(
  kind: RecordingKind,
  stream: MediaStream,
  maxBytes: number,
  maxSeconds = 0,
): MediaRecorder | StreamRecorder {
  if (kind === 'audio') return new WavRecorder(stream);
  const fitting = (filledShare * maxBytes * 8) / maxSeconds;
  return new MediaRecorder(stream, {
    mimeType: videoTypes.find((type) => MediaRecorder.isTypeSupported(type)),
    videoBitsPerSecond: Math.floor(clamp(fitting, leastVideoBits, usualVideoBits)),
  });
}
