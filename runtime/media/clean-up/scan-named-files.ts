// Which stored files the texts in a folder name, so that the file store keeps them without reading the texts.

import { existsSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { batchesOf } from '../../../common/batches.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import type { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';

const atOnce = 64;

interface Texts {
  /** Of the rows that hold the outcome. Key: a text's path in the folder. Value: the file ids in it, joined by blanks. */
  ns: string;
  folder: string;
  maxBytes: number;
  isText(path: string): boolean;
  /** A folder of this name, and all below it, is left out. Hidden ones always are. */
  skips?(name: string): boolean;
}

/** No text: the file is gone. */
export function noteNamedFiles(db: Database, ns: string, path: string, text: string | undefined, now: number): void {
  const ids = [...new Set(text?.match(/\b[a-f0-9]{64}\b/g))];
  if (ids.length === 0) {
    const kv = new KvStore(db);
    // Most texts name none, and to look takes less time than to delete nothing.
    if (kv.has(ns, path)) kv.delete(ns, path);
  } else {
    const sql = 'INSERT OR REPLACE INTO kv (ns, key, value, updated_at) VALUES (?, ?, ?, ?)';
    db.run(sql, [ns, path, ids.join(' '), now]);
  }
}

/** Catches up with what changed while nobody watched. Never fails: the next scan repeats what this one missed. */
export async function scanNamedFiles(db: Database, texts: Texts, now: number): Promise<void> {
  const { ns, folder } = texts;
  const scannedKey = `${ns}-scanned`;
  try {
    const gone = new KvStore(db).list(ns).filter(({ key }) => !existsSync(join(folder, key)));
    // The texts of a renamed folder keep their times, so only reading all finds them again.
    const since =
      gone.length > 0 ? 0 : Number(db.get('SELECT value FROM meta WHERE key = ?', [scannedKey])?.value ?? 0);
    const paths = (await walk(texts)).filter(texts.isText);
    for (const batch of batchesOf(paths, atOnce)) {
      await Promise.all(
        batch.map(async (path) => {
          const file = join(folder, path);
          const isNew = await changedSince(file, since, texts.maxBytes).catch(() => false);
          // Read and noted in one go, or a write in between would be undone.
          const text = isNew ? attempt(() => readFileSync(file, 'utf8')) : undefined;
          if (text !== undefined) noteNamedFiles(db, ns, path, text, now);
        }),
      );
    }
    for (const { key } of gone) if (!existsSync(join(folder, key))) noteNamedFiles(db, ns, key, undefined, now);
    if (paths.length > 0) db.run('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)', [scannedKey, String(now)]);
  } catch {
    // Most often the runtime has stopped meanwhile.
  }
}

/** The relative paths of all files, without the hidden ones. */
async function walk(texts: Texts, start = ''): Promise<string[]> {
  const paths: string[][] = [];
  for (const entry of await readdir(join(texts.folder, start), { withFileTypes: true }).catch(() => [])) {
    if (entry.name.startsWith('.')) continue;
    const path = start ? `${start}/${entry.name}` : entry.name;
    if (entry.isFile()) paths.push([path]);
    else if (entry.isDirectory() && !texts.skips?.(entry.name)) paths.push(await walk(texts, path));
  }
  return paths.flat();
}

/** A file that was copied in keeps its old modification time, so its change time counts too. */
async function changedSince(path: string, since: number, maxBytes: number): Promise<boolean> {
  const { mtimeMs, ctimeMs, size } = await lstat(path);
  return Math.max(mtimeMs, ctimeMs) >= since && size <= maxBytes;
}
