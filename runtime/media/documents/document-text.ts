import { errorText, throwBadRequest } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { decideMime, type OfficeKind, officeKind } from '../facts/file-types.ts';
import { convertExcel } from './convert-excel.ts';
import { convertOpenDocument } from './convert-open-document.ts';
import { convertSlides } from './convert-slides.ts';
import { convertWord } from './convert-word.ts';
import { OfficePackage } from './office-package.ts';
import { OfficeText, officeLimits } from './office-text.ts';
import { pdfLimits, type Resources, readPdfPages, unreadTexts } from './pdf-text.ts';

const converters = {
  docx: convertWord,
  xlsx: convertExcel,
  pptx: convertSlides,
  odt: convertOpenDocument,
  ods: convertOpenDocument,
  odp: convertOpenDocument,
};

export const maxPdfBytes = 64 * mebibyte;

/** As much of a document as one reading takes. Each page of a PDF is one line. */
export interface DocumentPart {
  text: string;
  /** The line with which another reading goes on. */
  next?: number;
  /** How many lines there are, as far as that is known. */
  total?: number;
}

/** A PDF or an Office document, by a file's first bytes and its name. */
export function isDocument(head: Buffer, name: string): boolean {
  const mime = decideMime(head, name);
  return mime === 'application/pdf' || officeKind(mime) !== undefined;
}

/** The words of a PDF or an Office document from one of its lines on. There may be none, as on scanned pages. */
export function documentPart(
  paths: Resources,
  bytes: Buffer,
  mime: string,
  fromLine = 1,
  { chars = pdfLimits.chars, unread = unreadTexts } = {},
): Promise<DocumentPart> {
  const office = officeKind(mime);
  const max = office ? officeLimits.bytes : maxPdfBytes;
  if (bytes.length > max) throwBadRequest(`A document of more than ${max / mebibyte} MB is too large to read.`);
  return office
    ? readOfficeText(bytes, office, fromLine)
    : readPdfPages(paths, bytes, fromLine, { ...pdfLimits, chars }, unread);
}

/** The beginning of a document, which is all of most. */
export async function documentText(paths: Resources, bytes: Buffer, name: string): Promise<string> {
  const { text, next } = await documentPart(paths, bytes, decideMime(bytes, name));
  return next ? `${text}\n[… The document goes on: once it is stored as a file, files.read shows the rest.]` : text;
}

/** Markdown; empty for a file that cannot be read. */
export async function readOfficeText(bytes: Buffer, kind: OfficeKind, fromLine = 1): Promise<DocumentPart> {
  const out = new OfficeText(fromLine);
  try {
    await converters[kind](new OfficePackage(bytes), out);
  } catch (error) {
    if (errorText(error) === 'entry too large')
      throwBadRequest(
        'This document unpacks to more than can be read here. A table can be read when it is saved as CSV.',
      );
    if (!out.isFull) return { text: '' };
  }
  const text = out.toString();
  if (!out.isFull) return { text, total: out.count };
  // The next line is too long for any reading, or lies too far in.
  if (out.count < fromLine)
    throwBadRequest(`This document goes on after line ${out.count}, but no further can be read here.`);
  return { text, next: out.count + 1 };
}
