// What a phone's file service answers, checked: it may be of another version, or somebody's own.
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { asText, isPlainObject, type JsonObject } from '../../../common/json.ts';

export const pieceBytes = 384 * 1024;

const largestFile = 8 * 1024 ** 3;
const mostEntries = 100;
const longestName = 1024;

interface ListedFile {
  name: string;
  size: number;
  modified: number;
  isDir: boolean;
}

export function unexpected(): never {
  throw new OstrelError('conflict', 'Unexpected file response. Update Tamsel on both devices.');
}

export function fileAnswer(answer: unknown): JsonObject {
  return isPlainObject(answer) ? answer : unexpected();
}

export function checkFileSize(size: unknown): number {
  if (!Number.isSafeInteger(size) || Number(size) < 0 || Number(size) > largestFile) {
    throwBadRequest('File must be no larger than 8 GiB.');
  }
  return Number(size);
}

/** A copy goes on between two pieces, or has arrived. */
export function readStart(answer: unknown): { size: number; offset: number } {
  const found = fileAnswer(answer);
  const [size, offset] = [checkFileSize(found.size), checkFileSize(found.offset)];
  return offset === size || (offset < size && offset % pieceBytes === 0) ? { size, offset } : unexpected();
}

export function checkOffset(answer: unknown, offset: number): JsonObject {
  const found = fileAnswer(answer);
  return found.offset === offset ? found : unexpected();
}

export function readPiece({ data }: JsonObject, length: number): Buffer {
  const text = asText(data);
  const piece = text.length === Math.ceil(length / 3) * 4 ? Buffer.from(text, 'base64') : undefined;
  return piece?.length === length ? piece : unexpected();
}

export function readList(answer: unknown): { entries: ListedFile[]; next: string | null } {
  const { entries, next } = fileAnswer(answer);
  const isMark = next === null || (typeof next === 'string' && next.length <= longestName);
  if (!isMark || !Array.isArray(entries) || entries.length > mostEntries) unexpected();
  return { entries: entries.map(readEntry), next };
}

function readEntry(entry: unknown): ListedFile {
  const { name, size, modified, isDir } = fileAnswer(entry);
  if (typeof name !== 'string' || name.length > longestName || typeof isDir !== 'boolean') unexpected();
  if (!Number.isSafeInteger(size) || typeof modified !== 'number' || !Number.isFinite(modified)) unexpected();
  return { name, size: Number(size), modified, isDir };
}
