import { fromEachMarkBackwards } from '../../../machine/files/byte-marks.ts';
import type { WindowReader } from '../../../machine/files/read-window.ts';
import type { RecordingFacts } from './probe-facts.ts';

const headBytes = 256 * 1024;
const tailBytes = 512 * 1024;
const clusterMark = '\x1f\x43\xb6\x75';

const ids = {
  header: 0x1a45dfa3,
  segment: 0x18538067,
  info: 0x1549a966,
  timecodeScale: 0x2ad7b1,
  duration: 0x4489,
  tracks: 0x1654ae6b,
  trackEntry: 0xae,
  trackType: 0x83,
  video: 0xe0,
  pixelWidth: 0xb0,
  pixelHeight: 0xba,
  cluster: 0x1f43b675,
  checksum: 0xbf,
  timecode: 0xe7,
  simpleBlock: 0xa3,
  blockGroup: 0xa0,
  block: 0xa1,
};
const trackTypes = { video: 1, audio: 2 };

interface Element {
  id: number;
  body: Buffer;
}

export async function probeMatroska({ size, read }: WindowReader): Promise<RecordingFacts> {
  const [header, segment] = elements(await read(0, headBytes));
  if (header?.id !== ids.header || segment?.id !== ids.segment) return {};
  const info = child(segment.body, ids.info);
  const tracks = [...elements(child(segment.body, ids.tracks))].filter(({ id }) => id === ids.trackEntry);
  const types = tracks.map(({ body }) => unsigned(child(body, ids.trackType)));
  const picture = tracks.map(({ body }) => child(body, ids.video)).find(Boolean);
  // A live recording states no duration.
  const duration = float(child(info, ids.duration)) || lastBlockTime(await read(size - tailBytes, tailBytes));
  return {
    durationMs: (duration * (unsigned(child(info, ids.timecodeScale)) ?? 1e6)) / 1e6,
    width: unsigned(child(picture, ids.pixelWidth)),
    height: unsigned(child(picture, ids.pixelHeight)),
    audioOnly: types.includes(trackTypes.audio) && !types.includes(trackTypes.video),
  };
}

function lastBlockTime(tail: Buffer): number {
  for (const rest of fromEachMarkBackwards(tail, clusterMark)) {
    const [cluster] = elements(rest);
    const [first, second] = elements(cluster?.body);
    const timecode = first?.id === ids.checksum ? second : first;
    if (timecode?.id !== ids.timecode) continue;
    let latest = 0;
    for (const { id, body } of elements(cluster?.body)) {
      const block = id === ids.blockGroup ? child(body, ids.block) : id === ids.simpleBlock ? body : undefined;
      const timeAt = block && numberLength(block, 0);
      if (timeAt && timeAt + 2 <= block.length) latest = Math.max(latest, block.readInt16BE(timeAt));
    }
    return (unsigned(timecode.body) ?? 0) + latest;
  }
  return 0;
}

/** The first child of that id before any cluster. */
function child(parent: Buffer | undefined, wanted: number): Buffer | undefined {
  for (const { id, body } of elements(parent)) {
    if (id === wanted) return body;
    if (id === ids.cluster) break;
  }
  return undefined;
}

/** An element of unknown size takes all that follows. */
function* elements(bytes: Buffer = Buffer.alloc(0)): Generator<Element> {
  for (let at = 0; at < bytes.length; ) {
    const idLength = numberLength(bytes, at);
    const sizeLength = numberLength(bytes, at + idLength);
    const start = at + idLength + sizeLength;
    if (idLength > 4 || sizeLength > 8 || start > bytes.length) return;
    const sizeBytes = Buffer.from(bytes.subarray(at + idLength, start));
    sizeBytes[0] = sizeBytes.readUInt8(0) & (0xff >> sizeLength);
    const size = unsigned(sizeBytes) ?? 0;
    const end = size === 2 ** (7 * sizeLength) - 1 ? bytes.length : start + size;
    yield { id: bytes.readUIntBE(at, idLength), body: bytes.subarray(start, Math.min(end, bytes.length)) };
    at = end;
  }
}

/** The place of the first set bit tells how many bytes a number has. */
function numberLength(bytes: Buffer, at: number): number {
  return Math.clz32(bytes[at] ?? 0) - 23;
}

function unsigned(bytes: Buffer | undefined): number | undefined {
  return bytes && bytes.length <= 8 ? bytes.reduce((sum, byte) => sum * 256 + byte, 0) : undefined;
}

function float(bytes: Buffer | undefined): number | undefined {
  if (bytes?.length === 4) return bytes.readFloatBE();
  return bytes?.length === 8 ? bytes.readDoubleBE() : undefined;
}
