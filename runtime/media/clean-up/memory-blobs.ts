// Which stored files the Markdown files of the memory folder mention, so that clean-up need not read them.

import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';

export const memoryBlobsNamespace = 'memory.blobs';
const scannedKey = 'memory.blobs-scanned';
const maxScannedBytes = 4 * mebibyte;

/** `path` is relative to the memory folder, with slashes. No text: the file is gone. */
export function noteMemoryBlobs(db: Database, path: string, text: string | undefined, now: number): void {
  const ids = [...new Set(text?.match(/\b[a-f0-9]{64}\b/g))];
  if (ids.length === 0) new KvStore(db).delete(memoryBlobsNamespace, path);
  else {
    const sql = 'INSERT OR REPLACE INTO kv (ns, key, value, updated_at) VALUES (?, ?, ?, ?)';
    db.run(sql, [memoryBlobsNamespace, path, ids.join(' '), now]);
  }
}

/** For a path that is gone, with all that lay below it. */
export function forgetMemoryBlobs(db: Database, path: string): void {
  const kv = new KvStore(db);
  kv.delete(memoryBlobsNamespace, path);
  kv.deletePrefix(memoryBlobsNamespace, `${path}/`);
}

/** Catches up with what changed while nobody watched. A scan that fails is repeated at the next start. */
export function scanMemoryBlobs(db: Database, folder: string, now: number): void {
  attempt(() => {
    const since = Number(db.get('SELECT value FROM meta WHERE key = ?', [scannedKey])?.value ?? 0);
    for (const { key } of new KvStore(db).list(memoryBlobsNamespace)) {
      if (!existsSync(join(folder, key))) noteMemoryBlobs(db, key, undefined, now);
    }
    for (const path of markdownFiles(folder, '')) {
      const text = attempt(() => textIfChanged(join(folder, path), since));
      if (text !== undefined) noteMemoryBlobs(db, path, text, now);
    }
    db.run('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)', [scannedKey, String(now)]);
  });
}

function markdownFiles(root: string, below: string): string[] {
  return readdirSync(join(root, below), { withFileTypes: true }).flatMap((entry) => {
    if (entry.name.startsWith('.')) return [];
    if (entry.isDirectory()) return markdownFiles(root, `${below}${entry.name}/`);
    return /\.md$/i.test(entry.name) ? below + entry.name : [];
  });
}

/** A file that was copied in keeps its old modification time, so its change time counts too. */
function textIfChanged(path: string, since: number): string | undefined {
  const { mtimeMs, ctimeMs, size } = statSync(path);
  return Math.max(mtimeMs, ctimeMs) >= since && size <= maxScannedBytes ? readFileSync(path, 'utf8') : undefined;
}
