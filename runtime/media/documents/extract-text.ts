import { throwBadRequest } from '../../../common/errors.ts';
import { uploadLimits } from '../../../common/methods/files.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { readHead } from '../../../machine/files/read-window.ts';
import { decodeText } from '../../tools/files/text-encoding.ts';
import { type OfficeKind, officeKind } from '../facts/file-types.ts';
import type { FileStore, FileStoreOptions } from '../store/file-store.ts';
import { convertExcel } from './convert-excel.ts';
import { convertOpenDocument } from './convert-open-document.ts';
import { convertSlides } from './convert-slides.ts';
import { convertWord } from './convert-word.ts';
import { OfficePackage } from './office-package.ts';
import { OfficeText, officeLimits } from './office-text.ts';

const converters = {
  docx: convertWord,
  xlsx: convertExcel,
  pptx: convertSlides,
  odt: convertOpenDocument,
  ods: convertOpenDocument,
  odp: convertOpenDocument,
};

export const maxTextChars = 100_000;
const maxPlainTextBytes = 512 * 1024;

type Readers = Pick<FileStoreOptions, 'pdfText' | 'clock' | 'log'>;

/** The text of a stored document, empty when it holds none. */
export async function extractText(files: FileStore, file: StoredFile, readers: Readers): Promise<string> {
  const text = firstChars(await wholeText(files, file, readers), maxTextChars);
  return text.trim() ? text : '';
}

async function wholeText(files: FileStore, { id, mime, size }: StoredFile, { pdfText, clock, log }: Readers) {
  const office = officeKind(mime);
  if (office) return size > officeLimits.bytes ? '' : readOfficeText(await files.read(id), office);
  if (mime !== 'application/pdf')
    return decodeText(await readHead(await files.local(id), maxPlainTextBytes), true) ?? '';
  // A stored file may be far larger than what belongs into memory.
  if (size > uploadLimits.totalBytes) throwBadRequest('The file is too large.');
  const startedAt = clock.now();
  const text = await pdfText(await files.read(id));
  log.debug('pdf text extracted', { id, chars: text.length, ms: clock.now() - startedAt });
  return text;
}

/** Markdown; empty for a file that is too large or cannot be read. */
export async function readOfficeText(bytes: Buffer, kind: OfficeKind): Promise<string> {
  if (bytes.length > officeLimits.bytes) return '';
  const text = new OfficeText();
  try {
    await converters[kind](new OfficePackage(bytes), text);
  } catch {
    if (!text.truncated) return '';
  }
  return text.toString();
}
