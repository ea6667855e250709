import { hasMark } from '../../../machine/files/byte-marks.ts';
import type { WindowReader } from '../../../machine/files/read-window.ts';
import type { RecordingFacts } from './probe-facts.ts';

const scanBytes = 16 * 1024;

/** In kbit/s, by layer and then by index from 1. */
const mpeg1Bitrates = [
  [32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448],
  [32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384],
  [32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320],
];
const mpeg2Bitrates = [
  [32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256],
  [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
  [8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160],
];
/** By the version bits: MPEG-2.5, none, MPEG-2, MPEG-1. */
const sampleRates = [[11_025, 12_000, 8000], [], [22_050, 24_000, 16_000], [44_100, 48_000, 32_000]];

interface Frame {
  /** Equal for frames of the same version, layer and sample rate. */
  format: number;
  kbps: number;
  rate: number;
  samples: number;
  length: number;
  sideInfoBytes: number;
}

export async function probeMp3({ size, read }: WindowReader): Promise<RecordingFacts> {
  const start = id3Length(await read(0, 10));
  const bytes = await read(start, scanBytes);
  for (let at = 0; at < bytes.length; at++) {
    const frame = frameAt(bytes, at);
    if (!frame || (at + frame.length + 4 <= bytes.length && !frameAt(bytes, at + frame.length))) continue;
    const frames = statedFrameCount(bytes.subarray(at), frame);
    if (frames !== undefined) return { durationMs: (frames * frame.samples * 1000) / frame.rate };
    const endTagBytes = hasMark(await read(size - 128, 3), 'TAG') ? 128 : 0;
    return { durationMs: ((size - start - at - endTagBytes) * 8) / frame.kbps };
  }
  return {};
}

/** The length by every single frame, whatever a header claims. Nothing unless frames fill nine tenths of the file. */
export function mp3Seconds(file: Buffer): number | undefined {
  const bytes = file.subarray(file.length < 10 ? 0 : id3Length(file));
  let first: Frame | undefined;
  let [seconds, covered] = [0, 0];
  for (let at = 0; at < bytes.length; ) {
    const frame = frameAt(bytes, at);
    const end = at + (frame?.length ?? 0);
    const fits = first ? frame?.format === first.format : frame && (end >= bytes.length || frameAt(bytes, end));
    if (frame && fits) {
      first ??= frame;
      seconds += frame.samples / frame.rate;
      covered += frame.length;
      at = end;
    } else at++;
  }
  return first && covered >= 0.9 * bytes.length ? seconds : undefined;
}

function id3Length(head: Buffer): number {
  if (!hasMark(head, 'ID3')) return 0;
  const size = head.subarray(6, 10).reduce((sum, byte) => sum * 128 + (byte & 0x7f), 0);
  return size + (head.readUInt8(5) & 0x10 ? 20 : 10);
}

function frameAt(bytes: Buffer, at: number): Frame | undefined {
  if (bytes[at] !== 0xff || at + 4 > bytes.length) return undefined;
  const header = bytes.readUInt32BE(at);
  const bits = (lowest: number, count: number) => (header >>> lowest) & (2 ** count - 1);
  const isMpeg1 = bits(19, 2) === 3;
  const layer = 4 - bits(17, 2);
  const kbps = (isMpeg1 ? mpeg1Bitrates : mpeg2Bitrates)[layer - 1]?.[bits(12, 4) - 1];
  const rate = sampleRates[bits(19, 2)]?.[bits(10, 2)];
  if (bits(21, 3) !== 0b111 || !kbps || !rate) return undefined;
  const samples = layer === 1 ? 384 : layer === 2 || isMpeg1 ? 1152 : 576;
  const slotBytes = layer === 1 ? 4 : 1;
  const length = (Math.floor(((samples / 8 / slotBytes) * kbps * 1000) / rate) + bits(9, 1)) * slotBytes;
  const [mono, stereo] = isMpeg1 ? [17, 32] : [9, 17];
  return { format: header & 0x1e0c00, kbps, rate, samples, length, sideInfoBytes: bits(6, 2) === 3 ? mono : stereo };
}

/** An encoder with a varying bitrate writes the number of frames into the first one. */
function statedFrameCount(first: Buffer, { sideInfoBytes }: Frame): number | undefined {
  const tag = first.subarray(4 + sideInfoBytes);
  const isXing = (hasMark(tag, 'Xing') || hasMark(tag, 'Info')) && tag.length >= 12;
  if (isXing && tag.readUInt32BE(4) & 1) return tag.readUInt32BE(8);
  return hasMark(first, 'VBRI', 36) && first.length >= 54 ? first.readUInt32BE(50) : undefined;
}
