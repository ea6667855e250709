import { clampSample, pcmRate } from '../../../common/sound/pcm.ts';
import { hasMark } from '../../../machine/files/byte-marks.ts';

type ReadSample = (view: DataView, at: number) => number;

/** How the frames of a recording lie in its file. */
export interface SoundLayout {
  sampleRate: number;
  channels: number;
  sampleBytes: number;
  readSample: ReadSample;
  dataStart: number;
  frames: number;
}

const readInt16: ReadSample = (view, at) => view.getInt16(at, true) / 2 ** 15;

/** By format tag and bits. */
const encodings: Record<string, ReadSample> = {
  '1/8': (view, at) => (view.getUint8(at) - 128) / 128,
  '1/16': readInt16,
  '1/24': (view, at) => (view.getInt8(at + 2) * 2 ** 16 + view.getUint16(at, true)) / 2 ** 23,
  '1/32': (view, at) => view.getInt32(at, true) / 2 ** 31,
  '3/32': (view, at) => view.getFloat32(at, true),
};

// As numbers, since a file may hold millions of empty chunks.
const formatChunk = Buffer.from('fmt ').readUInt32BE();
const dataChunk = Buffer.from('data').readUInt32BE();
const extensibleTag = 0xfffe;

/** `bytes` may be only the head of a file of `fileSize`. */
export function wavLayout(bytes: Uint8Array, fileSize = bytes.length): SoundLayout {
  const head = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  if (!hasMark(head, 'RIFF') || !hasMark(head, 'WAVE', 8)) throw new Error('not a WAV file');
  const { format, data } = findChunks(head);
  if (!data && head.length < fileSize) throw new Error('a WAV file whose sound does not start in its first 256 KB');
  const [channels, sampleRate] = [format?.readUInt16LE(2), format?.readUInt32LE(4)];
  if (!data || !format || !channels || !sampleRate) throw new Error('a WAV file without audio');
  const tag = format.readUInt16LE(format.readUInt16LE(0) === extensibleTag && format.length >= 26 ? 24 : 0);
  const bits = format.readUInt16LE(14);
  const readSample = encodings[`${tag}/${bits}`];
  if (!readSample) throw new Error(`unsupported WAV encoding (format ${tag}, ${bits} bit)`);
  if (sampleRate < 4000 || sampleRate > 192_000) throw new Error(`unsupported WAV sample rate ${sampleRate}`);
  const sampleBytes = bits / 8;
  const frames = Math.floor(Math.min(data.size, fileSize - data.start) / (sampleBytes * channels));
  return { sampleRate, channels, sampleBytes, readSample, dataStart: data.start, frames };
}

export function pcmLayout(mime: string, fileSize: number): SoundLayout {
  const frames = Math.floor(fileSize / 2);
  return { sampleRate: pcmRate(mime), channels: 1, sampleBytes: 2, readSample: readInt16, dataStart: 0, frames };
}

/** The mean of the channels, for so many frames from the start of `bytes`. */
export function mixDown(bytes: Uint8Array, layout: SoundLayout, frames: number): Float32Array {
  const { channels, sampleBytes, readSample } = layout;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const samples = new Float32Array(frames);
  for (let frame = 0, at = 0; frame < frames; frame++) {
    let sum = 0;
    for (let channel = 0; channel < channels; channel++, at += sampleBytes) sum += readSample(view, at);
    samples[frame] = clampSample(sum / channels);
  }
  return samples;
}

function findChunks(head: Buffer): { format?: Buffer; data?: { start: number; size: number } } {
  let formatAt = 0;
  const format = () => (formatAt ? head.subarray(formatAt, formatAt + head.readUInt32LE(formatAt - 4)) : undefined);
  for (let start = 20; start <= head.length; ) {
    const id = head.readUInt32BE(start - 8);
    const size = head.readUInt32LE(start - 4);
    if (id === dataChunk) return { format: format(), data: { start, size } };
    if (id === formatChunk && size >= 16 && start + 16 <= head.length) formatAt = start;
    start += size + (size % 2) + 8;
  }
  return {};
}
