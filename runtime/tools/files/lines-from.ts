import { mebibyte } from '../../../common/sizes.ts';
import { encodingOf } from '../../../common/text/text-encoding.ts';
import { withWindowReader } from '../../../machine/files/read-window.ts';
import { type DocumentPart, documentPart } from '../../media/documents/document-text.ts';
import type { Services } from '../../services.ts';
import { linesAt, marginBytes, maskedLines, maskedLinesAround } from './masked-lines.ts';
import { readStart } from './read-start.ts';
import { decodeText } from './text-encoding.ts';

/** Of a longer text, only the surroundings of the wanted lines are read. */
const maxBytesAtOnce = 8 * mebibyte;
const maxBytesPassed = 4096 * mebibyte;
/** In front of a wanted line that lies far on: a secret that began there would not be known by its end. */
const [marginLines, marginPages] = [200, 10];
/** Of a PDF, whose pages take their time: those pages and a window. */
const charsAround = 100_000;
const newline = 10;

interface FileLines {
  /** Masked, from the wanted line on. */
  lines: string[];
  /** How many the file has, as far as that is known. */
  total?: number;
  /** There are more behind these. */
  goesOn?: boolean;
}

interface TextFile {
  path: string;
  size: number;
  /** Its beginning. */
  head: Buffer;
}

/** The beginning of a text, as far as `shownBytes`. */
export function firstLines(services: Services, { size, head }: TextFile, shownBytes: number): FileLines {
  const goesOn = size > shownBytes;
  const { lines, total } = maskedLines(services, decodeText(head) ?? '', 1, goesOn ? shownBytes : undefined);
  return { lines, goesOn, total: goesOn ? undefined : total };
}

/** A text from one of its lines on, and at least a window of it. */
export async function linesFrom(
  services: Services,
  { path, size, head }: TextFile,
  fromLine: number,
  windowBytes: number,
): Promise<FileLines> {
  const isUtf8 = encodingOf(head) === 'utf-8';
  if (size > maxBytesAtOnce && isUtf8) return farLines(services, path, fromLine, windowBytes);
  const bytes = await readStart(path, Math.min(size, maxBytesAtOnce));
  const found =
    (isUtf8 && maskedLinesAround(services, bytes, fromLine, windowBytes)) ||
    maskedLines(services, decodeText(bytes) ?? '', fromLine);
  // The last line is cut.
  return size > maxBytesAtOnce ? { lines: found.lines.slice(0, -1), goesOn: true } : found;
}

/** A very long text is passed over in pieces, and only the surroundings of the wanted line are decoded and masked. */
function farLines(services: Services, path: string, fromLine: number, windowBytes: number): Promise<FileLines> {
  return withWindowReader(path, async ({ size, read }) => {
    // Where the wanted line begins, or the last one that there is.
    let [line, from] = [1, 0];
    for (let at = 0; line < fromLine && at < Math.min(size, maxBytesPassed); at += mebibyte) {
      const piece = await read(at, mebibyte);
      for (let end = piece.indexOf(newline); end >= 0 && line < fromLine; end = piece.indexOf(newline, end + 1)) {
        line++;
        from = at + end + 1;
      }
    }
    if (line < fromLine && size > maxBytesPassed) return { lines: [], goesOn: true };
    if (line < fromLine || from === size) return { lines: [], total: from === size ? line - 1 : line };
    const start = Math.max(0, from - marginBytes);
    const bytes = await read(start, from - start + windowBytes + marginBytes);
    const isEnd = start + bytes.length >= size;
    const lastEnd = bytes.lastIndexOf(newline) + 1;
    const isWhole = isEnd || lastEnd <= from - start;
    const decode = (upTo?: number) => new TextDecoder().decode(bytes.subarray(0, upTo));
    const lines = linesAt(services, decode(isWhole ? undefined : lastEnd), decode(from - start).length);
    return isEnd ? { lines, total: fromLine + lines.length - 1 } : { lines, goesOn: true };
  });
}

/** The words of a PDF, of which each page is a line, or of an Office document. */
export async function documentLines(
  services: Services,
  file: { path: string; size: number; mime: string },
  fromLine: number,
): Promise<FileLines> {
  const bytes = await readStart(file.path, file.size);
  const isPdf = file.mime === 'application/pdf';
  let [start, part]: [number, DocumentPart] = [1, { text: '' }];
  for (start of isPdf ? [fromLine - marginPages, fromLine] : [1, fromLine - marginLines, fromLine]) {
    start = Math.max(1, start);
    part = await documentPart(services.paths, bytes, file.mime, start, { chars: charsAround });
    if (part.next === undefined || part.next > fromLine) break;
  }
  const { text, total, next } = part;
  const before = text.split('\n', fromLine - start).reduce((length, line) => length + line.length + 1, 0);
  return { lines: before < text.length ? linesAt(services, text, before) : [], total, goesOn: next !== undefined };
}
