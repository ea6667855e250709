import { throwBadRequest } from '../../../common/errors.ts';
import { byteSizeText, mebibyte } from '../../../common/sizes.ts';
import { documentText, isDocument } from '../../media/documents/document-text.ts';
import { officeKind } from '../../media/facts/file-types.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { readBytes } from './read-body.ts';

const maxBytes = 32 * mebibyte;

/** The text of a PDF or an Office document that a site answers with; nothing for any other answer. */
export async function readDocument(paths: DataPaths, response: Response, { pathname }: URL) {
  const type = response.headers.get('content-type') ?? '';
  const office = officeKind(type);
  const ending = /\.([a-z]+)$/i.exec(pathname)?.[1]?.toLowerCase() ?? '';
  const isNamed =
    /^application\/(octet-stream|x-download|zip)/i.test(type) && (ending === 'pdf' || officeKind(ending) !== undefined);
  if (!office && !isNamed && !/^application\/(x-)?pdf/i.test(type)) return undefined;
  const { bytes, isCut } = await readBytes(response, maxBytes);
  if (isCut) throwBadRequest(`This document is larger than ${byteSizeText(maxBytes)}.`);
  const name = office ? `document.${office}` : pathname;
  if (!isDocument(bytes, name)) throwBadRequest('What came is not the document that the address promises.');
  return (await documentText(paths, bytes, name)) || '[The document holds no text, only pictures of its pages.]';
}
