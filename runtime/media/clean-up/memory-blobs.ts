import type { Database } from '../../storage/database.ts';
import { isNotePath, maxNoteBytes } from '../../storage/memory-paths.ts';
import { scanNamedFiles } from './scan-named-files.ts';

/** The rows that say which stored files each note names. */
export const memoryBlobsNamespace = 'memory.blobs';

export function scanMemoryBlobs(db: Database, folder: string, now: number): Promise<void> {
  return scanNamedFiles(db, { ns: memoryBlobsNamespace, folder, maxBytes: maxNoteBytes, isText: isNotePath }, now);
}
