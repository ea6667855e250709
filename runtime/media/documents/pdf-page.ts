import { throwBadRequest } from '../../../common/errors.ts';
import { asNumber, asText } from '../../../common/json.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';
import { visionLimits } from '../vision/image-info.ts';
import { maxPdfBytes } from './document-text.ts';
import { pdfLimits, refuseUnread, runPdfReader } from './pdf-text.ts';

interface PdfPage {
  /** How many the PDF has. */
  pages: number;
  data: Buffer;
  mime: string;
  width?: number;
  height?: number;
}

/**
 * A page as a picture, for scans and whatever else words don't tell. A picture cannot be masked, so there is none of a page on
 * which a stored value stands.
 */
export async function pdfPage(
  { paths, secrets }: Pick<Services, 'paths' | 'secrets'>,
  bytes: Buffer,
  page: number,
): Promise<PdfPage> {
  if (bytes.length > maxPdfBytes) throwBadRequest('The document is too large to read.');
  const answer = await runPdfReader(
    paths,
    bytes,
    { ...pdfLimits, ms: 2 * pdfLimits.ms },
    { shown: { page, edge: visionLimits.maxPx } },
  );
  const pages = asNumber(answer.pages) ?? 0;
  if (pages > 0 && page > pages) throwBadRequest(`This PDF has only ${countOf(pages, 'page')}.`);
  if (typeof answer.picture !== 'string') refuseUnread(answer.failure);
  const text = asText(answer.text);
  // A long value may go on in the next line.
  if ([text, text.replace(/\s+/g, '')].some((one) => secrets.redact(one) !== one))
    throwBadRequest(`Page ${page} shows a stored secret, so no picture of it is made: files.read gives its text.`);
  return {
    pages,
    data: Buffer.from(answer.picture, 'base64'),
    mime: 'image/jpeg',
    width: asNumber(answer.width),
    height: asNumber(answer.height),
  };
}
