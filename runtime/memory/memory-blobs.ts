// Which stored files each memory note names, so that the file store keeps them.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { mebibyte } from '../../common/sizes.ts';
import type { Database } from '../storage/database.ts';
import { KvStore } from '../storage/kv-store.ts';

export const memoryBlobs = {
  /** Key: a note's path in the memory folder. Value: the file ids it names, joined by blanks. */
  namespace: 'memory.blobs',
  /** The `meta` key of the last scan's time. */
  scannedKey: 'memory.blobs-scanned',
  maxNoteBytes: 4 * mebibyte,
  fileIdPattern: /\b[0-9a-f]{64}\b/g,
};

/** Forgets a note, or a folder with every note below it. */
export function forgetMemoryNote(db: Database, path: string): void {
  const kv = new KvStore(db);
  db.tx(() => {
    kv.delete(memoryBlobs.namespace, path);
    kv.deletePrefix(memoryBlobs.namespace, `${path}/`);
  });
}

/** The relative paths of all files, depth first, without the hidden ones. */
export function* walkMemoryFolder(folder: string, start = ''): Generator<string> {
  for (const entry of attempt(() => readdirSync(join(folder, start), { withFileTypes: true })) ?? []) {
    if (entry.name.startsWith('.')) continue;
    const path = start ? `${start}/${entry.name}` : entry.name;
    if (entry.isDirectory()) yield* walkMemoryFolder(folder, path);
    else if (entry.isFile()) yield path;
  }
}
