import { inflateRawSync } from 'node:zlib';
import { systemErrorCode } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { hasMark } from '../../../machine/files/byte-marks.ts';

export const zipLimits = { entries: 20_000, entryBytes: 32 * mebibyte, totalBytes: 96 * mebibyte };

const marks = { end: 'PK\x05\x06', directory: 'PK\x01\x02', local: 'PK\x03\x04' };
const fixedBytes = { end: 22, directory: 46, local: 30 };
const maxCommentBytes = 0xffff;

class ZipError extends Error {
  override readonly name = 'ZipError';
}

export interface ZipEntry {
  name: string;
  /** 0 is stored, 8 deflated. */
  method: number;
  flags: number;
  compressed: number;
  size: number;
  /** Of its local header. */
  offset: number;
  /** The upper 16 bits are a file mode. */
  externalAttributes: number;
}

/** What may still be unpacked of one archive. */
export interface ZipBudget {
  left: number;
}

/** Of two entries with one name the first counts. */
export function zipEntries(bytes: Buffer, { maxEntries = zipLimits.entries, rejectDuplicates = false } = {}) {
  const { count, directory } = centralDirectory(bytes, maxEntries);
  const entries = new Map<string, ZipEntry>();
  for (let rest = directory, seen = 0; seen < count; seen++) {
    if (rest.length < fixedBytes.directory || !hasMark(rest, marks.directory)) fail('damaged central directory');
    const nameEnd = fixedBytes.directory + rest.readUInt16LE(28);
    const end = nameEnd + rest.readUInt16LE(30) + rest.readUInt16LE(32);
    if (end > rest.length) fail('damaged central directory');
    const name = rest.toString('utf8', fixedBytes.directory, nameEnd);
    if (!entries.has(name)) entries.set(name, entryOf(name, rest));
    else if (rejectDuplicates) fail('duplicate zip entry');
    rest = rest.subarray(end);
  }
  return entries;
}

/** The stated size is not trusted: unpacking stops at the limit. */
export function readZipEntry(
  bytes: Buffer,
  entry: ZipEntry,
  budget: ZipBudget = { left: zipLimits.totalBytes },
): Buffer {
  if (entry.flags & 1) fail('encrypted entries are not supported');
  const limit = Math.min(zipLimits.entryBytes, budget.left);
  if (entry.size > limit) fail('entry too large');
  const local = bytes.subarray(entry.offset);
  if (local.length < fixedBytes.local || !hasMark(local, marks.local)) fail('damaged entry');
  const start = fixedBytes.local + local.readUInt16LE(26) + local.readUInt16LE(28);
  if (start + entry.compressed > local.length) fail('damaged entry');
  const content = unpack(local.subarray(start, start + entry.compressed), entry.method, limit);
  if (content.length > limit) fail('entry too large');
  budget.left -= content.length;
  return content;
}

function centralDirectory(bytes: Buffer, maxEntries: number): { count: number; directory: Buffer } {
  const latest = bytes.length - fixedBytes.end;
  const at = latest < 0 ? -1 : bytes.lastIndexOf(marks.end, latest, 'latin1');
  if (at < 0 || at < latest - maxCommentBytes) fail('not a zip archive');
  if (bytes.readUInt16LE(at + 4) !== 0) fail('multi-disk archives are not supported');
  const [count, size, offset] = [bytes.readUInt16LE(at + 10), bytes.readUInt32LE(at + 12), bytes.readUInt32LE(at + 16)];
  if (count === 0xffff || size === 0xffffffff || offset === 0xffffffff) fail('zip64 archives are not supported');
  if (count > Math.min(zipLimits.entries, maxEntries)) fail('too many entries');
  if (offset + size > at) fail('damaged central directory');
  return { count, directory: bytes.subarray(offset, offset + size) };
}

function entryOf(name: string, header: Buffer): ZipEntry {
  return {
    name,
    flags: header.readUInt16LE(8),
    method: header.readUInt16LE(10),
    compressed: header.readUInt32LE(20),
    size: header.readUInt32LE(24),
    externalAttributes: header.readUInt32LE(38),
    offset: header.readUInt32LE(42),
  };
}

function unpack(packed: Buffer, method: number, limit: number): Buffer {
  if (method === 0) return packed;
  if (method !== 8) fail('unsupported compression');
  try {
    return inflateRawSync(packed, { maxOutputLength: Math.max(1, limit) });
  } catch (error) {
    return fail(systemErrorCode(error) === 'ERR_BUFFER_TOO_LARGE' ? 'entry too large' : 'damaged entry');
  }
}

function fail(message: string): never {
  throw new ZipError(message);
}
