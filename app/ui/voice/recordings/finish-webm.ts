// What a browser records as WebM has no length and no index in its head, since both are known only at the end. The
// same file with a new head can be sought in. Only a small window of it is ever in memory.

const ids = {
  segment: 0x18538067,
  info: 0x1549a966,
  duration: 0x4489,
  tracks: 0x1654ae6b,
  track: 0xae,
  trackNumber: 0xd7,
  trackType: 0x83,
  cluster: 0x1f43b675,
  timecode: 0xe7,
  simpleBlock: 0xa3,
  blockGroup: 0xa0,
  block: 0xa1,
  cues: 0x1c53bb6b,
  cuePoint: 0xbb,
  cueTime: 0xb3,
  cuePositions: 0xb7,
  cueTrack: 0xf7,
  cueCluster: 0xf1,
};
/** Their children are read one by one. */
const opened = [ids.segment, ids.cluster, ids.blockGroup, ids.track];
const videoTrack = 1;
const windowBytes = 1 << 20;
/** Enough for any element's head and for the part of a block that is read. */
const mostHeadBytes = 32;

interface Cue {
  time: number;
  cluster: number;
}

interface Found {
  segmentAt?: number;
  info?: Uint8Array;
  tracks?: Uint8Array;
  video?: number;
  firstCluster?: number;
  /** Where the last whole element ends: what follows was cut off with its page. */
  end: number;
  lastTime: number;
  cues: Cue[];
}

/** A file that cannot be read stays as it is, and gives no length. */
export async function finishWebm(blob: Blob): Promise<{ blob: Blob; seconds?: number }> {
  const { segmentAt, info, tracks, video = 1, firstCluster, end, lastTime, cues } = await scan(blob);
  if (segmentAt === undefined || !info || !tracks || firstCluster === undefined || end <= firstCluster) return { blob };
  const length = element(ids.duration, float(lastTime));
  const ownInfo = element(ids.info, info, length);
  const ownTracks = element(ids.tracks, tracks);
  // All numbers in it have a fixed width, so that its own length is known before its content.
  const lead = ownInfo.length + ownTracks.length + cueList(cues, video, 0).length;
  const clusters = blob.slice(firstCluster, end);
  const head = [ownInfo, ownTracks, cueList(cues, video, lead - firstCluster)];
  const segment = element(ids.segment, ...head);
  new DataView(segment.buffer).setBigUint64(4, (1n << 56n) | BigInt(lead + clusters.size));
  return {
    blob: new Blob([blob.slice(0, segmentAt), segment, clusters], { type: blob.type }),
    seconds: lastTime / 1000,
  };
}

async function scan(blob: Blob): Promise<Found> {
  const found: Found = { end: 0, lastTime: 0, cues: [] };
  const bytes = new BlobWindow(blob);
  let [cluster, clusterTime, track] = [0, 0, 0];
  for (let at = 0; at < blob.size; ) {
    const head = elementHead(await bytes.read(at, mostHeadBytes));
    if (!head) break;
    const { id, dataAt, size } = head;
    const start = at + dataAt;
    const isOpened = opened.includes(id) || id === ids.tracks;
    if (!isOpened && !(start + size <= blob.size)) break;
    at = isOpened ? start : start + size;
    const content = () => bytes.read(start, size);
    if (id === ids.segment) found.segmentAt = start - dataAt;
    else if (id === ids.info) found.info = (await content()).slice();
    else if (id === ids.tracks) found.tracks = (await content()).slice();
    else if (id === ids.trackNumber) track = unsigned(await content());
    else if (id === ids.trackType && unsigned(await content()) === videoTrack) found.video = track;
    else if (id === ids.cluster) {
      cluster = start - dataAt;
      found.firstCluster ??= cluster;
    } else if (id === ids.timecode) clusterTime = unsigned(await content());
    else if (id === ids.simpleBlock || id === ids.block) {
      const block = await bytes.read(start, 4);
      const time = clusterTime + new DataView(block.buffer, block.byteOffset).getInt16(1);
      found.lastTime = Math.max(found.lastTime, time);
      found.end = at;
      const isKey = id === ids.simpleBlock && ((block[3] ?? 0) & 0x80) !== 0;
      const isSought = found.video === undefined || ((block[0] ?? 0) & 0x7f) === found.video;
      if (isKey && isSought && found.cues.at(-1)?.cluster !== cluster) found.cues.push({ time, cluster });
    }
  }
  return found;
}

/** Reads a file from front to back. */
class BlobWindow {
  #from = 0;
  #bytes = new Uint8Array();

  constructor(private readonly blob: Blob) {}

  async read(at: number, count: number): Promise<Uint8Array> {
    const end = Math.min(at + count, this.blob.size);
    if (at < this.#from || end > this.#from + this.#bytes.length) {
      this.#from = at;
      this.#bytes = new Uint8Array(await this.blob.slice(at, Math.max(end, at + windowBytes)).arrayBuffer());
    }
    return this.#bytes.subarray(at - this.#from, end - this.#from);
  }
}

/** A recorder that is still at work knows no sizes: what it left open is infinitely long. */
function elementHead(bytes: Uint8Array): { id: number; dataAt: number; size: number } | undefined {
  const idLength = Math.clz32(bytes[0] ?? 0) - 23;
  const sizeLength = Math.clz32(bytes[idLength] ?? 0) - 23;
  if (idLength > 4 || sizeLength > 8 || idLength + sizeLength > bytes.length) return undefined;
  const sizeBytes = bytes.slice(idLength, idLength + sizeLength);
  sizeBytes[0] = (sizeBytes[0] ?? 0) & (0xff >> sizeLength);
  const isOpen = sizeBytes.every((byte, index) => byte === (index === 0 ? 0xff >> sizeLength : 0xff));
  return {
    id: unsigned(bytes.subarray(0, idLength)),
    dataAt: idLength + sizeLength,
    size: isOpen ? Infinity : unsigned(sizeBytes),
  };
}

function unsigned(bytes: Uint8Array): number {
  return bytes.reduce((value, byte) => value * 256 + byte, 0);
}

function float(value: number): Uint8Array {
  const bytes = new Uint8Array(8);
  new DataView(bytes.buffer).setFloat64(0, value);
  return bytes;
}

function fixed(value: number): Uint8Array {
  const bytes = new Uint8Array(8);
  new DataView(bytes.buffer).setBigUint64(0, BigInt(value));
  return bytes;
}

/** `moved`: how much further back the clusters lie than in the recorded file, counted from the segment's content. */
function cueList(cues: readonly Cue[], track: number, moved: number): Uint8Array {
  const points = cues.map(({ time, cluster }) =>
    element(
      ids.cuePoint,
      element(ids.cueTime, fixed(time)),
      element(ids.cuePositions, element(ids.cueTrack, fixed(track)), element(ids.cueCluster, fixed(cluster + moved))),
    ),
  );
  return element(ids.cues, ...points);
}

function element(id: number, ...content: Uint8Array[]): Uint8Array<ArrayBuffer> {
  const idBytes = [24, 16, 8, 0].filter((shift) => id >= 2 ** shift).map((shift) => (id >>> shift) & 0xff);
  const size = content.reduce((sum, { length }) => sum + length, 0);
  const bytes = new Uint8Array(idBytes.length + 8 + size);
  bytes.set(idBytes);
  new DataView(bytes.buffer).setBigUint64(idBytes.length, (1n << 56n) | BigInt(size));
  let at = idBytes.length + 8;
  for (const part of content) {
    bytes.set(part, at);
    at += part.length;
  }
  return bytes;
}
