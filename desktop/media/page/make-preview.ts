import {
  ALL_FORMATS,
  BufferTarget,
  Conversion,
  CustomSource,
  getFirstEncodableVideoCodec,
  Input,
  type InputVideoTrack,
  Mp4OutputFormat,
  Output,
  WebMOutputFormat,
} from 'mediabunny';
import { videoPreviewLimits } from '../../../common/media/video-preview-limits.ts';
import { post, postJson, readInput, readSpec, TaskFailure } from './ask-job.ts';

const targetPixels = 1280 * 720;

export interface PreviewSpec {
  size: number;
  shortEdge: number;
  maxFps: number;
  maxDurationMs: number;
  chunkBytes: number;
}

const progressMs = 3000;
const leastBytes = 512;
const probedPackets = 120;

/** Where it stands, for the log of a failure. */
let stage = 'start';

async function convertPreview(): Promise<void> {
  stage = 'spec';
  const spec = await readSpec<PreviewSpec>();
  stage = 'open';
  const input = openInput(spec.size);
  const track = await input.getPrimaryVideoTrack();
  if (!track) throw new TaskFailure('no-video');
  const durationMs = Math.round((await input.computeDuration()) * 1000);
  if (!(durationMs > 0)) throw new TaskFailure('decode');
  if (durationMs > spec.maxDurationMs) throw new TaskFailure('too-long');
  const shown = { width: await track.getDisplayWidth(), height: await track.getDisplayHeight() };
  const size = previewSize(shown, spec.shortEdge);
  stage = 'stats';
  const { bytes, mime } = await convert(input, track, size, spec);
  if (!bytes || bytes.byteLength < leastBytes) throw new TaskFailure('encode');
  stage = 'send';
  await send(bytes, spec.chunkBytes);
  await reported(postJson('done', { ...size, durationMs, mime, size: bytes.byteLength }));
}

async function convert(
  input: Input,
  track: InputVideoTrack,
  size: { width: number; height: number },
  { maxFps }: PreviewSpec,
) {
  const { averagePacketRate } = await track.computePacketStats(probedPackets);
  const bitrate = previewBitrate(size);
  const codec = await getFirstEncodableVideoCodec(['avc', 'vp9'], { ...size, bitrate });
  if (!codec) throw new TaskFailure('no-encoder');
  const isMp4 = codec === 'avc';
  const target = new BufferTarget();
  const format = isMp4 ? new Mp4OutputFormat({ fastStart: 'in-memory' }) : new WebMOutputFormat();
  const frameRate = averagePacketRate > maxFps + 1 ? maxFps : undefined;
  const conversion = await Conversion.init({
    input,
    output: new Output({ format, target }),
    video: (one) =>
      one.id === track.id
        ? { ...size, fit: 'fill', codec, bitrate, frameRate, forceTranscode: true }
        : { discard: true },
    showWarnings: false,
  });
  if (!conversion.isValid) throw new TaskFailure('decode');
  const lost = conversion.discardedTracks.filter(({ reason }) => reason !== 'discarded_by_user');
  if (lost.some((one) => one.track.isVideoTrack())) throw new TaskFailure('decode');
  if (lost.some((one) => one.track.isAudioTrack())) throw new TaskFailure('audio');
  conversion.onProgress = tellProgress();
  stage = 'convert';
  await conversion.execute();
  return { bytes: target.buffer, mime: isMp4 ? 'video/mp4' : 'video/webm' };
}

function openInput(size: number): Input {
  const read = async (start: number, end: number) =>
    new Uint8Array(await (await readInput(start, end - 1)).arrayBuffer());
  const source = new CustomSource({ getSize: () => size, read, prefetchProfile: 'network' });
  return new Input({ formats: ALL_FORMATS, source });
}

function tellProgress(): () => void {
  let toldAt = Number.NEGATIVE_INFINITY;
  return () => {
    if (performance.now() - toldAt < progressMs) return;
    toldAt = performance.now();
    post('progress', '').catch(() => {});
  };
}

async function send(bytes: ArrayBuffer, chunkBytes: number): Promise<void> {
  for (let at = 0; at < bytes.byteLength; at += chunkBytes) {
    await reported(post(`out?at=${at}`, bytes.slice(at, at + chunkBytes)));
  }
}

async function reported(sent: Promise<unknown>): Promise<void> {
  await sent.catch(() => {
    throw new TaskFailure('encode');
  });
}

convertPreview().catch((error) => {
  const reason = error instanceof TaskFailure ? error.reason : 'decode';
  const text = error instanceof Error ? `${error.name}: ${error.message}` : String(error);
  return postJson('fail', { reason, detail: `${stage}: ${text}` }).catch(() => {});
});

interface Size {
  width: number;
  height: number;
}

/** Encoders take even sides only. */
export function previewSize({ width, height }: Size, shortEdge: number): Size {
  const scale = Math.min(1, shortEdge / Math.min(width, height));
  const even = (side: number) => Math.max(2, 2 * Math.round((side * scale) / 2));
  return { width: even(width), height: even(height) };
}

export function previewBitrate({ width, height }: Size): number {
  const { targetBitrate, minBitrate, maxBitrate } = videoPreviewLimits;
  const wanted = (targetBitrate * width * height) / targetPixels;
  return Math.round(Math.min(maxBitrate, Math.max(minBitrate, wanted)));
}
