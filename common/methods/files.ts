import { is } from '../fields/is.ts';
import { modelPicture } from '../media/model-picture.ts';
import type { PathList, PathRead, PathWritten } from '../records/path.ts';
import type { StoredFile } from '../records/stored-file.ts';
import { mebibyte } from '../sizes.ts';
import { method, reading, repeatable } from './method.ts';

export const uploadLimits = {
  /** What one `files.upload` takes and one `files.read` gives. */
  singleBytes: 25 * mebibyte,
  chunkBytes: 4 * mebibyte,
  /** All chunks of one upload together. */
  totalBytes: 300 * mebibyte,
};

export interface ChunkReceipt {
  received: number;
  /** After the final chunk. */
  file?: StoredFile;
}

export function base64Length(bytes: number): number {
  return Math.ceil(bytes / 3) * 4;
}

/** Base64 or base64url text of about so many bytes; the taker counts the decoded ones. */
export function base64Field(maxBytes: number) {
  return is.text(base64Length(maxBytes) + 4, { allowEmpty: true });
}

const name = is.text(200);
const mime = is.text(120).maybe();
const path = is.text(4096);
const device = is.id.maybe();
const stamp = is.text(64, { allowEmpty: true }).maybe();
const reveal = is.boolean.maybe();

export const fileMethods = {
  'files.upload': repeatable<StoredFile>().takes('Stores a file of at most 25 MB, sent as base64.', {
    name,
    mime,
    dataBase64: base64Field(uploadLimits.singleBytes),
  }),
  'files.uploadChunk': repeatable<ChunkReceipt>().takes(
    'Takes the next chunk, of at most 4 MB, of an upload whose id begins with "up_". The final one stores the file.',
    {
      uploadId: is.text(64),
      index: is.integer(0, 100_000),
      dataBase64: base64Field(uploadLimits.chunkBytes),
      final: is.boolean.maybe(),
      name,
      mime,
      conversationId: is.id.maybe().about("The chat that a colleague's upload is for."),
    },
  ),
  'files.smallCopy': repeatable().takesOnly(
    'Takes a smaller JPEG of a stored picture, for models, from the device that sent it.',
    { id: is.fileId, dataBase64: base64Field(modelPicture.maxBytes) },
  ),
  'files.uploadPath': repeatable<StoredFile>().takes('Stores a file that lies on a PC, by its absolute path.', {
    path,
    device,
    unasked: is.boolean.maybe().about('Nobody chose the file: it is stored only if every agent may read it anyway.'),
  }),
  'files.readPath': reading<PathRead>().takesOnly(
    'Reads a text file of at most 2 MB by its absolute path, unless it is unchanged since the stamp `since`.',
    { path, since: stamp, device },
  ),
  'files.writePath': repeatable<PathWritten>().takesOnly(
    'Writes a text file by its absolute path; with `base`, only while the file still has that stamp.',
    { path, text: is.lines(16 * mebibyte, { allowEmpty: true }), base: stamp, device },
  ),
  'files.listPath': reading<PathList>().takesOnly('Lists a folder by its absolute path.', { path, device }),
  'files.allowHost': repeatable<{ host: string }>().takesOnly(
    'Allows paths on another computer of the local network.',
    {
      host: is.text(255),
    },
  ),
  'files.get': reading<StoredFile>().takes('The record of a stored file.', {
    id: is.fileId,
    asked: is.boolean.maybe().about('The person opens the file: it comes from another PC however long it is.'),
  }),
  'files.read': reading<{ dataBase64: string; mime: string }>().takes(
    'The bytes of a stored file of at most `maxBytes`, by default 5 MB.',
    { id: is.fileId, maxBytes: is.integer(1, uploadLimits.singleBytes).maybe() },
  ),
  'files.piece': reading<{ data: string; size: number; mime: string }>().takes(
    'Up to 1 MB of a stored file from `offset` on, as base64, with the size of the whole.',
    { id: is.fileId, offset: is.integer(0).maybe() },
  ),
  'files.open': repeatable().takes('Opens a copy of a stored file on this PC, or shows it in its folder.', {
    id: is.fileId,
    name: name.maybe().about('Of the copy, when the file is known by another one.'),
    reveal,
  }),
  'files.save': method<{ path: string }>().takes("Copies a stored file to the person's downloads on this PC.", {
    id: is.fileId,
    name: name.maybe().about('Its name there, when it is known by another one.'),
  }),
  'files.openPath': repeatable().takes('Opens a file of the workspace or the data folder, or shows it in its folder.', {
    path,
    reveal,
    anywhere: is.boolean.maybe(),
  }),
};
