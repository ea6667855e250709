import { throwBadRequest } from '../../../common/errors.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { decideMime, officeKind } from '../facts/file-types.ts';
import { readOfficeText } from './extract-text.ts';
import { officeLimits } from './office-text.ts';
import { pdfLimits, type Resources, runPdfReader } from './pdf-text.ts';

export const maxPdfBytes = 64 * mebibyte;
/** Of a long document an agent gets the beginning, where an upload would be refused. */
const limits = { ...pdfLimits, pages: 10_000, chars: 500_000 };

/** A PDF or an Office document, by a file's first bytes and its name. */
export function isDocument(head: Buffer, name: string): boolean {
  const mime = decideMime(head, name);
  return mime === 'application/pdf' || officeKind(mime) !== undefined;
}

/** What an agent reads of a document; it may be empty for scanned pages. */
export async function documentText(paths: Resources, bytes: Buffer, name: string): Promise<string> {
  const office = officeKind(decideMime(bytes, name));
  if (bytes.length > (office ? officeLimits.bytes : maxPdfBytes)) throwBadRequest('The document is too large to read.');
  if (office) return readOfficeText(bytes, office);
  const { text, failure } = await runPdfReader(paths, bytes, limits);
  if (typeof text !== 'string') refuseUnread(failure);
  return text.length < limits.chars ? text.trim() : `${text}\n[Only the beginning of this PDF is read.]`;
}

export function refuseUnread(failure: unknown): never {
  if (failure === 'PasswordException') throwBadRequest('This PDF is locked with a password: I need an unlocked copy.');
  throwBadRequest('This PDF cannot be read: it is damaged or too complicated.');
}
