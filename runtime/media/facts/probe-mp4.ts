import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { WindowReader } from '../../../machine/files/read-window.ts';
import type { RecordingFacts } from './probe-facts.ts';

const maxTopBoxes = 64;
const maxInnerBoxes = 256;
const maxMovieBytes = 8 * mebibyte;

export async function probeMp4({ size, read }: WindowReader): Promise<RecordingFacts> {
  for (let at = 0, seen = 0; seen < maxTopBoxes && at + 8 <= size; seen++) {
    const box = boxHeader(await read(at, 16), size - at);
    if (!box) break;
    if (box.type === 'moov')
      return movieFacts(await read(at + box.header, Math.min(box.size - box.header, maxMovieBytes)));
    at += box.size;
  }
  return {};
}

function movieFacts(movie: Buffer): RecordingFacts {
  const tracks = bodiesOf(movie, 'trak').map(trackFacts);
  const videos = tracks.filter(({ handler, width }) => (handler ? handler === 'vide' : width > 0));
  const { width, height } = videos.find((track) => track.width > 0 && track.height > 0) ?? {};
  const audioOnly = videos.length === 0 && tracks.some(({ handler }) => handler === 'soun');
  return { durationMs: attempt(() => movieDuration(movie)), width, height, audioOnly };
}

function movieDuration(movie: Buffer): number | undefined {
  const header = bodyAt(movie, 'mvhd');
  if (!header) return undefined;
  const fragments = bodyAt(movie, 'mvex', 'mehd');
  const timescaleAt = header[0] === 1 ? 20 : 12;
  const duration = versionedTime(header, timescaleAt + 4) || (fragments ? versionedTime(fragments, 4) : 0);
  return (duration * 1000) / header.readUInt32BE(timescaleAt);
}

function versionedTime(body: Buffer, at: number): number {
  return body[0] === 1 ? Number(body.readBigUInt64BE(at)) : body.readUInt32BE(at);
}

function trackFacts(track: Buffer) {
  const header = bodyAt(track, 'tkhd');
  const size = header?.subarray(header[0] === 1 ? 88 : 76);
  const [width, height] = size && size.length >= 8 ? [size.readUInt16BE(0), size.readUInt16BE(4)] : [0, 0];
  return { handler: bodyAt(track, 'mdia', 'hdlr')?.toString('latin1', 8, 12), width, height };
}

function bodyAt(parent: Buffer, ...types: string[]): Buffer | undefined {
  return types.reduce<Buffer | undefined>((body, type) => body && bodiesOf(body, type)[0], parent);
}

function bodiesOf(parent: Buffer, type: string): Buffer[] {
  const bodies: Buffer[] = [];
  for (let rest = parent, seen = 0; seen < maxInnerBoxes; seen++) {
    const box = boxHeader(rest, rest.length);
    if (!box) break;
    if (box.type === type) bodies.push(rest.subarray(box.header, box.size));
    rest = rest.subarray(box.size);
  }
  return bodies;
}

/** A size of 1 says that a 64-bit one follows; 0 says "to the end". */
function boxHeader(bytes: Buffer, bytesLeft: number): { type: string; size: number; header: number } | undefined {
  const stated = bytes.length >= 8 ? bytes.readUInt32BE(0) : 0;
  const header = stated === 1 ? 16 : 8;
  if (bytes.length < header) return undefined;
  const size = stated === 1 ? Number(bytes.readBigUInt64BE(8)) : stated || bytesLeft;
  return size < header ? undefined : { type: bytes.toString('latin1', 4, 8), size, header };
}
