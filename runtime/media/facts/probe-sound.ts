import { fromEachMarkBackwards, hasMark } from '../../../machine/files/byte-marks.ts';
import type { WindowReader } from '../../../machine/files/read-window.ts';
import { sniffMime } from '../../../machine/files/sniff-mime.ts';
import type { RecordingFacts } from './probe-facts.ts';

const maxWavChunks = 64;
const oggHeadBytes = 4096;
const oggTailBytes = 64 * 1024;

export async function probeWav({ size, read }: WindowReader): Promise<RecordingFacts> {
  if (sniffMime(await read(0, 12)) !== 'audio/wav') return {};
  let bytesPerSecond = 0;
  for (let at = 12, seen = 0; seen < maxWavChunks && at + 8 <= size; seen++) {
    const chunk = await read(at, 48);
    const length = chunk.readUInt32LE(4);
    if (hasMark(chunk, 'fmt ')) bytesPerSecond = wavByteRate(chunk, length);
    if (hasMark(chunk, 'data')) {
      // A recorder that writes to a stream cannot go back to fill the length in.
      const rest = size - at - 8;
      const bytes = length === 0 || length === 0xffffffff ? rest : Math.min(length, rest);
      return { durationMs: (bytes * 1000) / bytesPerSecond };
    }
    at += 8 + length + (length % 2);
  }
  return {};
}

function wavByteRate(chunk: Buffer, length: number): number {
  const isExtensible = chunk.readUInt16LE(8) === 0xfffe && length >= 40;
  const format = chunk.readUInt16LE(isExtensible ? 32 : 8);
  const frameBytes = chunk.readUInt16LE(10) * Math.ceil(chunk.readUInt16LE(22) / 8);
  const isUncompressed = format === 1 || format === 3;
  return isUncompressed && frameBytes > 0 ? chunk.readUInt32LE(12) * frameBytes : chunk.readUInt32LE(16);
}

export async function probeOgg({ size, read }: WindowReader): Promise<RecordingFacts> {
  const head = await read(0, oggHeadBytes);
  const packet = head.subarray(27 + head.readUInt8(26));
  const isOpus = hasMark(packet, 'OpusHead');
  if (!hasMark(head, 'OggS') || !(isOpus || hasMark(packet, 'vorbis', 1))) return {};
  const [rate, preSkip] = isOpus ? [48_000, packet.readUInt16LE(10)] : [packet.readUInt32LE(12), 0];
  for (const page of fromEachMarkBackwards(await read(size - oggTailBytes, oggTailBytes), 'OggS')) {
    const granule = page.length >= 14 ? Number(page.readBigInt64LE(6)) : 0;
    if (granule > 0) return { durationMs: ((granule - preSkip) * 1000) / rate };
  }
  return {};
}

export async function probeFlac({ read }: WindowReader): Promise<RecordingFacts> {
  const head = await read(0, 26);
  if (!hasMark(head, 'fLaC') || (head.readUInt8(4) & 0x7f) !== 0) return {};
  const samples = (head.readUInt8(21) & 0x0f) * 2 ** 32 + head.readUInt32BE(22);
  return { durationMs: (samples * 1000) / (head.readUIntBE(18, 3) >> 4) };
}
