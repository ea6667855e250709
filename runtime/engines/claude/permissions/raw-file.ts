import { readHead } from '../../../../machine/files/read-window.ts';
import { sniffBytes, sniffMime } from '../../../../machine/files/sniff-mime.ts';

/** A stored file is named by its content. */
const storedFile = /[\\/]blobs[\\/]\w\w[\\/]\w\w[\\/][\da-f]{64}$/;

export const rawFileText =
  'Nothing was read: this file has no ending, so Read would show its raw bytes. files.read reads it.';

/** Read goes by a file's ending, and would hand over a stored PDF or picture as pages of broken text. */
export async function isRawToRead(path: string | undefined): Promise<boolean> {
  if (!path || !storedFile.test(path)) return false;
  const head = await readHead(path, sniffBytes).catch(() => undefined);
  return head !== undefined && sniffMime(head) !== undefined;
}
