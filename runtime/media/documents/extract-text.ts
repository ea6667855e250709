import { throwBadRequest } from '../../../common/errors.ts';
import type { StoredFile } from '../../../common/records/stored-file.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { readHead } from '../../../machine/files/read-window.ts';
import { decodeText } from '../../tools/files/text-encoding.ts';
import { officeKind } from '../facts/file-types.ts';
import type { FileStore, FileStoreOptions } from '../store/file-store.ts';
import { maxPdfBytes } from './document-text.ts';

export const maxTextChars = 100_000;
const maxPlainTextBytes = 512 * 1024;

type Readers = Pick<FileStoreOptions, 'documentText' | 'clock' | 'log'>;

/** The beginning of a stored document's text, empty when it holds none. Whoever reads on reads the file itself. */
export async function extractText(files: FileStore, file: StoredFile, readers: Readers): Promise<string> {
  const text = firstChars(await beginningOf(files, file, readers), maxTextChars);
  return text.trim() ? text : '';
}

async function beginningOf(files: FileStore, { id, mime, size }: StoredFile, { documentText, clock, log }: Readers) {
  if (mime !== 'application/pdf' && !officeKind(mime))
    return decodeText(await readHead(await files.local(id), maxPlainTextBytes), true) ?? '';
  // A stored file may be far larger than what belongs into memory.
  if (size > maxPdfBytes) throwBadRequest('The document is too large to read.');
  const startedAt = clock.now();
  const text = await documentText(await files.read(id), mime);
  log.debug('document text extracted', { id, chars: text.length, ms: clock.now() - startedAt });
  return text;
}
