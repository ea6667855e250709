// Which stored files each memory note names, so that the file store keeps them without reading the notes.

import { existsSync, readFileSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { batchesOf } from '../../common/batches.ts';
import type { Database } from '../storage/database.ts';
import { KvStore } from '../storage/kv-store.ts';
import { maxNoteBytes } from './folder/memory-folder.ts';
import { isNotePath, pathIn } from './folder/memory-paths.ts';
import { fileBatch } from './folder/note-files.ts';

/** Key: a note's path in the memory folder. Value: the file ids it names, joined by blanks. */
export const memoryBlobsNamespace = 'memory.blobs';
const scannedKey = 'memory.blobs-scanned';

/** No text: the file is gone. */
export function noteMemoryBlobs(db: Database, path: string, text: string | undefined, now: number): void {
  const ids = [...new Set(text?.match(/\b[a-f0-9]{64}\b/g))];
  if (ids.length === 0) new KvStore(db).delete(memoryBlobsNamespace, path);
  else {
    const sql = 'INSERT OR REPLACE INTO kv (ns, key, value, updated_at) VALUES (?, ?, ?, ?)';
    db.run(sql, [memoryBlobsNamespace, path, ids.join(' '), now]);
  }
}

/** Catches up with what changed while nobody watched. Never fails: the next scan repeats what this one missed. */
export async function scanMemoryBlobs(db: Database, folder: string, now: number): Promise<void> {
  try {
    const gone = new KvStore(db).list(memoryBlobsNamespace).filter(({ key }) => !existsSync(join(folder, key)));
    // The notes of a renamed folder keep their times, so only reading all finds them again.
    const since =
      gone.length > 0 ? 0 : Number(db.get('SELECT value FROM meta WHERE key = ?', [scannedKey])?.value ?? 0);
    const paths = (await walkMemoryFolder(folder)).filter(isNotePath);
    for (const batch of batchesOf(paths, fileBatch)) {
      await Promise.all(
        batch.map(async (path) => {
          const file = join(folder, path);
          const isNew = await changedSince(file, since).catch(() => false);
          // Read and noted in one go, or a write in between would be undone.
          const text = isNew ? attempt(() => readFileSync(file, 'utf8')) : undefined;
          if (text !== undefined) noteMemoryBlobs(db, path, text, now);
        }),
      );
    }
    for (const { key } of gone) if (!existsSync(join(folder, key))) noteMemoryBlobs(db, key, undefined, now);
    if (paths.length > 0) db.run('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)', [scannedKey, String(now)]);
  } catch {
    // Most often the runtime has stopped meanwhile.
  }
}

/** The relative paths of all files, without the hidden ones. */
async function walkMemoryFolder(folder: string, start = ''): Promise<string[]> {
  const paths: string[][] = [];
  for (const entry of await readdir(join(folder, start), { withFileTypes: true }).catch(() => [])) {
    if (entry.name.startsWith('.')) continue;
    const path = pathIn(start, entry.name);
    if (entry.isDirectory()) paths.push(await walkMemoryFolder(folder, path));
    else if (entry.isFile()) paths.push([path]);
  }
  return paths.flat();
}

/** A file that was copied in keeps its old modification time, so its change time counts too. */
async function changedSince(path: string, since: number): Promise<boolean> {
  const { mtimeMs, ctimeMs, size } = await lstat(path);
  return Math.max(mtimeMs, ctimeMs) >= since && size <= maxNoteBytes;
}
