import { join } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { asNumber } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import type { DocumentPart } from './document-text.ts';
import { maxPictureBytes, readApart } from './read-apart.ts';

/** `bytes` is the memory that the reader may take besides its copies of the file. */
export const pdfLimits = { chars: 500_000, ms: 15_000, bytes: 768 * mebibyte };

/** Why a PDF gives no words, for who reads a file. */
export const unreadTexts = {
  locked: 'This PDF is locked with a password: I need an unlocked copy.',
  broken: 'This PDF cannot be read: it is damaged or too complicated.',
};
/** The same for one that came with a line. */
export const unreadAttachment: typeof unreadTexts = {
  locked: 'Unlock this PDF before attaching it.',
  broken: 'This PDF could not be read. Attach an unlocked PDF or an image.',
};

export type Resources = Pick<DataPaths, 'resources'>;

/** The words from a page on. Whatever takes too long or too much room is left to another reading. */
export async function readPdfPages(
  paths: Resources,
  bytes: Uint8Array,
  fromPage = 1,
  limits = pdfLimits,
  texts = unreadTexts,
): Promise<DocumentPart> {
  const { pages, text, next, failure } = await runPdfReader(paths, bytes, limits, { fromPage });
  if (typeof text !== 'string') refuseUnread(failure, texts);
  return { text: text.trimEnd(), next: asNumber(next), total: asNumber(pages) };
}

export function refuseUnread(failure: unknown, { locked, broken } = unreadTexts): never {
  throwBadRequest(failure === 'PasswordException' ? locked : broken);
}

export async function pdfPageCount(paths: Resources, bytes: Uint8Array): Promise<number | undefined> {
  const answer = await runPdfReader(paths, bytes, { ...pdfLimits, chars: 0 }).catch(() => undefined);
  return asNumber(answer?.pages) || undefined;
}

export function runPdfReader(
  { resources }: Resources,
  bytes: Uint8Array,
  limits: typeof pdfLimits,
  { fromPage = 1, shown }: { fromPage?: number; shown?: { page: number; edge: number } } = {},
): Promise<JsonObject> {
  const numbers = [fromPage, limits.chars, limits.bytes + 3 * bytes.length, limits.ms];
  if (shown) numbers.push(shown.page, shown.edge);
  const maxBuffer = 16 * limits.chars + (shown ? maxPictureBytes : 1024);
  const program = join(resources, 'programs', 'read-pdf.mjs');
  return readApart(program, numbers, bytes, { what: 'PDF', ms: limits.ms, maxBuffer });
}
