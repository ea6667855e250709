import { join } from 'node:path';

/** Where a company's file store keeps the bytes of a file id. */
export function storedFilePath(blobsFolder: string, id: string): string {
  return join(blobsFolder, id.slice(0, 2), id.slice(2, 4), id);
}
