import { StringDecoder } from 'node:string_decoder';
import { is } from '../../../common/fields/is.ts';
import { textPortion } from '../../../common/portion.ts';
import { byteSizeText, mebibyte } from '../../../common/sizes.ts';
import { encodingOf } from '../../../common/text/text-encoding.ts';
import { withWindowReader } from '../../../machine/files/read-window.ts';
import { blobIdOfPath } from '../../media/blocks/deliverable-paths.ts';
import { type DocumentPart, documentPart, isDocument } from '../../media/documents/document-text.ts';
import { decideMime, hasExtractableText, isTextMime } from '../../media/facts/file-types.ts';
import type { Services } from '../../services.ts';
import { defineTool } from '../define-tool.ts';
import { maskText } from '../pipeline/masking.ts';
import type { ToolContext } from '../tool-context.ts';
import { errorResult, textResult } from '../tool-result.ts';
import { existingPath, pathField } from './existing-path.ts';
import { fileObservation, quickStat } from './file-observation.ts';
import { readStart } from './read-start.ts';
import { noteSeen } from './seen-files.ts';
import { decodeText } from './text-encoding.ts';
import { readEffect } from './workspace-paths.ts';

/** Of a longer text, only the surroundings of the wanted lines are read. */
const maxBytesAtOnce = 8 * mebibyte;
const maxBytesPassed = 4096 * mebibyte;
/** In front of a wanted line that lies far on: a secret that began there would not be known by its end. */
const [marginLines, marginPages] = [200, 10];
/** Of a PDF, whose pages take their time: those pages and a window. */
const charsAround = 100_000;
/** Longer than any secret that a cut could halve. */
const marginBytes = 256 * 1024;
const newline = 10;
const maxBytesFromStart = 256 * 1024;
const windowChars = 20_000;
/** UTF-8 takes at most three bytes for each UTF-16 unit. */
const maxWindowBytes = 3 * windowChars;
export const maxSearchedBytes = mebibyte;
const pdfMime = 'application/pdf';

export const readFileTool = defineTool({
  name: 'files.read',
  description:
    'Reads a text file, or the text of a PDF or an Office document (a PDF page is one line). A long one comes in windows of lines; each answer says where the next begins.',
  touches: 'read',
  direct: ['without-own-tools', 'without-shell'],
  fields: {
    path: pathField.about('Absolute, or from the workspace.'),
    fromLine: is.integer(1).maybe().about('Default 1.'),
    fromChar: is.integer(1).maybe().about('In a first line that is longer than a window.'),
    lines: is.integer(1).maybe().about('How many lines at most.'),
    maxBytes: is.integer(1, maxBytesFromStart).maybe().about('How much of the file is read from line 1.'),
  },
  category: 'read',
  does: 'reads',
  shows: 'inside',
  remote: true,
  needs: { gate: 'read', files: ['path'], series: true, byOt: ['files.readPath'] },
  describe: ({ path }, context) => readEffect(context, 'Read', path),
  async run(args, context) {
    const {
      path: written,
      fromLine = 1,
      fromChar = 1,
      lines: maxLines = Infinity,
      maxBytes = maxBytesFromStart,
    } = args;
    const { path, stats } = await existingPath(context, written);
    if (stats.isDirectory()) return errorResult(`${written} is a folder: files.list shows what is in it.`);
    if (!stats.isFile()) return errorResult(`${written} is not a regular file.`);
    const before = await quickStat(path);
    noteSeen(context, path);
    const isFirst = fromLine === 1 && fromChar === 1;
    // The text is masked before any cut, and read well past the cut: half a secret would not be known again.
    const head = await readStart(
      path,
      Math.min(Math.max(maxBytes, maxBytesFromStart), stats.size || maxBytesFromStart),
    );
    const file = { path, size: stats.size, head };
    const mime = documentMime(context, path, head);
    if (!mime && !encodingOf(head))
      return errorResult(`${written} is not a text file (${byteSizeText(stats.size)}): media.view shows an image.`);
    const { services } = context;
    const found = mime
      ? await documentLines(services, { ...file, mime }, fromLine)
      : isFirst
        ? firstLines(services, file, maxBytes)
        : await linesFrom(services, file, fromLine, maxWindowBytes);
    const { lines: all, total, goesOn } = found;
    if (mime && fromLine === 1 && !goesOn && !all.join('').trim()) {
      const why = mime === pdfMime && ', only pictures of its pages: media.view shows them';
      return errorResult(`${written} holds no text${why || ' that can be read'}.`);
    }
    const [first] = all;
    if (first === undefined)
      return errorResult(goesOn ? `${written} can't be read so far in.` : `${written} has only ${total ?? 0} lines.`);
    if (fromChar > 1 && fromChar > first.length)
      return errorResult(`Only ${first.length} characters of line ${fromLine} can be read this way.`);

    const { text, count } = windowOf(all.slice(0, maxLines), {
      fromLine,
      fromChar,
      // A document's lines come whole.
      isOpen: goesOn && !mime && all.length === 1 && !first.endsWith('\n'),
    });
    const lastLine = fromLine + count - 1;
    const hint = !mime && stats.size <= maxSearchedBytes ? ', or find lines with files.search (content: true)' : '';
    const isLast = !goesOn && lastLine >= (total ?? 0);
    const more = isLast ? '' : `; I go on with fromLine ${lastLine + 1}${hint}`;
    const of = total ?? `a file of ${byteSizeText(stats.size)}`;
    const note = count > 0 && (more || !isFirst) ? `\n[lines ${fromLine}–${lastLine} of ${of}${more}]` : '';
    const observation = await fileObservation(path, 'read', before);
    return { ...textResult(text + note || '[empty file]'), structured: { observation } };
  },
});

/** That of a PDF or an Office document; of a stored one, for those who may use it. */
function documentMime({ services, agent }: ToolContext, path: string, head: Buffer): string | undefined {
  const { files, media, paths } = services;
  const stored = blobIdOfPath(paths, path);
  if (!stored) return isDocument(head, path) ? decideMime(head, path) : undefined;
  const file = files.get(stored);
  if (!file || isTextMime(file.mime) || !hasExtractableText(file.mime)) return undefined;
  return media.library.openTo(file.id, agent.id) && file.mime;
}

/** As many whole lines as fit; of a first line that is too long, a part. */
function windowOf(
  lines: readonly string[],
  { fromLine, fromChar, isOpen }: { fromLine: number; fromChar: number; isOpen?: boolean },
): { text: string; count: number } {
  const [first = '', ...others] = lines;
  if (first.length - fromChar >= windowChars) {
    const rest = (left: number, next: number) =>
      `${isOpen ? 'more than ' : ''}${left} more characters of line ${fromLine}; I go on with fromLine ${fromLine}, fromChar ${next + 1}`;
    return { text: textPortion(first, windowChars, rest, fromChar - 1), count: 0 };
  }
  if (isOpen) {
    const next = `[… line ${fromLine} goes on; I go on with fromLine ${fromLine}, fromChar ${first.length + 1}]`;
    return { text: `${first.slice(fromChar - 1)}\n${next}`, count: 0 };
  }
  let chars = 0;
  const all = [first.slice(fromChar - 1), ...others];
  const beyond = all.findIndex((line) => {
    chars += line.length;
    return chars > windowChars;
  });
  const shown = beyond < 0 ? all : all.slice(0, beyond);
  return { text: shown.join(''), count: shown.length };
}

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
function firstLines(services: Services, { size, head }: TextFile, shownBytes: number): FileLines {
  const goesOn = size > shownBytes;
  const { lines, total } = maskedLines(services, decodeText(head) ?? '', 1, goesOn ? shownBytes : undefined);
  return { lines, goesOn, total: goesOn ? undefined : total };
}

/** A text from one of its lines on, and at least a window of it. */
async function linesFrom(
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
async function documentLines(
  services: Services,
  file: { path: string; size: number; mime: string },
  fromLine: number,
): Promise<FileLines> {
  const bytes = await readStart(file.path, file.size);
  const isPdf = file.mime === pdfMime;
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

interface MaskedLines {
  total: number;
  /** From the wanted line on, and at least a window of them. */
  lines: string[];
}

/** With `cutBytes`, the text goes on beyond them, and its last line there is left out. */
function maskedLines(services: Services, text: string, fromLine: number, cutBytes?: number): MaskedLines {
  const masked = maskText(services, text);
  // Half a letter at the cut is left out.
  const start = (bytes: number) => new StringDecoder().write(Buffer.from(masked).subarray(0, bytes));
  const all = linesOf(cutBytes === undefined ? masked : start(cutBytes));
  if (cutBytes !== undefined && all.length > 1) all.pop();
  return { total: all.length, lines: all.slice(fromLine - 1) };
}

/**
 * The same for a long UTF-8 text, of which only the surroundings of the window are decoded and masked. Nothing when
 * masking may take whole lines away, as those of a private key: then only the whole text tells which line is which.
 */
function maskedLinesAround(
  services: Services,
  bytes: Buffer,
  fromLine: number,
  windowBytes: number,
): MaskedLines | undefined {
  if (bytes.includes('-----BEGIN ')) return undefined;
  let total = 1;
  let from = fromLine === 1 ? 0 : undefined;
  for (let at = 0; at < bytes.length - 1; at++) {
    if (bytes[at] === newline && ++total === fromLine) from = at + 1;
  }
  if (from === undefined) return { total, lines: [] };

  const start = from > marginBytes ? bytes.lastIndexOf(newline, from - marginBytes) + 1 : 0;
  const end = bytes.indexOf(newline, from + windowBytes + marginBytes);
  const decode = (upTo?: number) => new TextDecoder().decode(bytes.subarray(start, upTo));
  const [text, before] = [decode(end < 0 ? undefined : end + 1), decode(from)];
  const lines = linesOf(maskText(services, text));
  if (lines.length !== linesOf(text).length) return undefined;
  return { total, lines: lines.slice(before ? linesOf(before).length : 0) };
}

/** The lines of a text from a place at which one begins. What stands in front of it only helps to know secrets. */
function linesAt(services: Services, text: string, from: number): string[] {
  const before = from > 0 ? linesOf(maskText(services, text.slice(0, from))).length : 0;
  return linesOf(maskText(services, text)).slice(before);
}

function linesOf(text: string): string[] {
  return text.split(/(?<=\n)/);
}
