import { stat } from 'node:fs/promises';
import { mebibyte } from '../../../../common/sizes.ts';
import { type DocumentPart, documentPart, maxPdfBytes } from '../../../media/documents/document-text.ts';
import type { Services } from '../../../services.ts';
import { readStart } from '../../../tools/files/read-start.ts';
import { decodeText } from '../../../tools/files/text-encoding.ts';
import type { MeaningDoc, Piece } from '../meaning-doc.ts';
import { chunkText } from './chunk-text.ts';
import { fileVersion, pieceKey, placeKey, storedPieceKeys } from './place-keys.ts';
import type { IndexDeps } from './vector-index.ts';

const maxFileBytes = 4 * mebibyte;
const notReadable = { skip: 'not readable' };

type Added = { outcome: 'embedded' | 'reembedded' | 'unchanged'; docs: MeaningDoc[] } | { skip: string };

/** Stores a file's text in pieces, unless it is stored as of its last change. */
export async function addFile({ services, store, redact }: IndexDeps, path: string): Promise<Added> {
  const facts = await stat(path).catch(() => undefined);
  if (!facts?.isFile()) return notReadable;
  const [fileKey, version] = [placeKey(path), fileVersion(facts)];
  if (store.get(pieceKey(fileKey, 0))?.version === version)
    return { outcome: 'unchanged', docs: storedPieceKeys(store, path).map((key) => ({ key, version })) };

  const isPdf = /\.pdf$/i.test(path);
  const read = await (isPdf ? readPdf(services, path, facts.size) : readText(path, facts.size));
  if (read === notReadable) return notReadable;
  const before = storedPieceKeys(store, path);
  if (typeof read !== 'string') {
    store.remove(before);
    return read;
  }
  // Masked before it is cut, so that no cut runs through a secret. A mask over several lines shifts their numbers.
  const masked = redact(read);
  const hasLines = !isPdf && (masked === read || masked.split('\n').length === read.split('\n').length);
  const pieces = chunkText(masked).map(
    ({ text, from, to }, chunk): Piece => ({
      key: pieceKey(fileKey, chunk),
      path,
      version,
      text,
      lines: hasLines ? [from, to] : undefined,
    }),
  );
  store.together(() => {
    store.remove(before);
    store.put(pieces);
  });
  if (pieces.length === 0) return { skip: 'empty' };
  return { outcome: before.length > 0 ? 'reembedded' : 'embedded', docs: pieces.map(({ key }) => ({ key, version })) };
}

async function readPdf({ paths }: Services, path: string, size: number): Promise<string | { skip: string }> {
  if (size > maxPdfBytes) return { skip: 'too large' };
  const bytes = await readStart(path, size).catch(() => undefined);
  let text = '';
  for (let page: number | undefined = 1; bytes && page; ) {
    const part: DocumentPart = await documentPart(paths, bytes, 'application/pdf', page).catch(() => ({ text: '' }));
    text += `${part.text}\n`;
    page = part.next;
    if (text.length > maxFileBytes) return { skip: 'too large' };
  }
  return text.trim() ? text : { skip: 'no readable text' };
}

async function readText(path: string, size: number): Promise<string | { skip: string }> {
  if (size > maxFileBytes) return { skip: `too large (${Math.round(size / mebibyte)} MB)` };
  const bytes = await readStart(path, size).catch(() => undefined);
  return bytes ? (decodeText(bytes) ?? { skip: 'binary' }) : notReadable;
}
