import { throwBadRequest } from '../../../common/errors.ts';
import { asNumber, asText } from '../../../common/json.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { visionLimits } from '../vision/image-info.ts';
import { maxPdfBytes } from './document-text.ts';
import { pdfLimits, type Resources, refuseUnread, runPdfReader } from './pdf-text.ts';

interface PdfPage {
  /** How many the PDF has. */
  pages: number;
  data: Buffer;
  mime: string;
  width?: number;
  height?: number;
  /** The words on the page that are no picture. */
  text: string;
}

/** A page as a picture, for scans and whatever else words don't tell. */
export async function pdfPage(paths: Resources, bytes: Buffer, page: number): Promise<PdfPage> {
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
  return {
    pages,
    data: Buffer.from(answer.picture, 'base64'),
    mime: 'image/jpeg',
    width: asNumber(answer.width),
    height: asNumber(answer.height),
    text: asText(answer.text),
  };
}
