import { join } from 'node:path';
import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { asNumber } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { maxPictureBytes, readApart } from './read-apart.ts';

/** `bytes` is the memory that the reader may take besides its copies of the file. */
export const pdfLimits = { pages: 100, chars: 100_000, ms: 15_000, bytes: 768 * mebibyte };

export type Resources = Pick<DataPaths, 'resources'>;

/** Empty for a PDF of scanned pages. */
export async function readPdfText(paths: Resources, bytes: Uint8Array, limits = pdfLimits): Promise<string> {
  const { pages, text, failure } = await runPdfReader(paths, bytes, limits);
  if (failure === 'PasswordException') throwBadRequest('Unlock this PDF before attaching it.');
  if (typeof text !== 'string') throwBadRequest('This PDF could not be read. Attach an unlocked PDF or an image.');
  if (Number(pages) > limits.pages) throwBadRequest(`Choose a PDF with at most ${limits.pages} pages.`);
  return text.trim() ? text : '';
}

export async function pdfPageCount(paths: Resources, bytes: Uint8Array): Promise<number | undefined> {
  const answer = await runPdfReader(paths, bytes, { ...pdfLimits, pages: 0 }).catch(() => undefined);
  return asNumber(answer?.pages) || undefined;
}

export function runPdfReader(
  { resources }: Resources,
  bytes: Uint8Array,
  limits: typeof pdfLimits,
  shown?: { page: number; edge: number },
): Promise<JsonObject> {
  const numbers = [limits.pages, limits.chars, limits.bytes + 3 * bytes.length, limits.ms];
  if (shown) numbers.push(shown.page, shown.edge);
  const maxBuffer = 8 * limits.chars + (shown ? maxPictureBytes : 1024);
  const program = join(resources, 'programs', 'read-pdf.mjs');
  return readApart(program, numbers, bytes, { what: 'PDF', ms: limits.ms, maxBuffer });
}
