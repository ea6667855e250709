// Which stored files the texts in a folder name, so that the file store keeps them without reading the texts.

import { existsSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { batchesOf } from '../../../common/batches.ts';
import { readFileSync } from '../../../machine/files/open-file.ts';
import { isMissingFile } from '../../../machine/files/read-text-file.ts';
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

/**
 * Catches up with what changed while nobody watched. Never fails: the next scan repeats what this one missed. A folder whose disk
 * is away has lost no texts.
 */
export async function scanNamedFiles(db: Database, texts: Texts, now: number): Promise<void> {
  const { ns, folder } = texts;
  if (!existsSync(folder)) return;
  const scannedKey = `${ns}-scanned`;
  let isWhole = true;
  const missed = (error: unknown): undefined => {
    if (!isMissingFile(error)) isWhole = false;
  };
  try {
    const gone = new KvStore(db).list(ns).filter(({ key }) => !existsSync(join(folder, key)));
    // The texts of a renamed folder keep their times, so only reading all finds them again.
    const since =
      gone.length > 0 ? 0 : Number(db.get('SELECT value FROM meta WHERE key = ?', [scannedKey])?.value ?? 0);
    const paths = (await walk(texts, missed)).filter(texts.isText);
    for (const batch of batchesOf(paths, atOnce)) {
      await Promise.all(
        batch.map(async (path) => {
          const file = join(folder, path);
          try {
            // Read and noted in one go, or a write in between would be undone.
            if (await changedSince(file, since, texts.maxBytes))
              noteNamedFiles(db, ns, path, readFileSync(file, 'utf8'), now);
          } catch (error) {
            missed(error);
          }
        }),
      );
    }
    for (const { key } of gone) if (!existsSync(join(folder, key))) noteNamedFiles(db, ns, key, undefined, now);
    if (paths.length > 0 && isWhole)
      db.run('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)', [scannedKey, String(now)]);
  } catch {
    // Most often the runtime has stopped meanwhile.
  }
}

/** The relative paths of all files, without the hidden ones. */
async function walk(texts: Texts, missed: (error: unknown) => undefined, start = ''): Promise<string[]> {
  const paths: string[][] = [];
  const entries = await readdir(join(texts.folder, start), { withFileTypes: true }).catch(missed);
  for (const entry of entries ?? []) {
    if (entry.name.startsWith('.')) continue;
    const path = start ? `${start}/${entry.name}` : entry.name;
    if (entry.isFile()) paths.push([path]);
    else if (entry.isDirectory() && !texts.skips?.(entry.name)) paths.push(await walk(texts, missed, path));
  }
  return paths.flat();
}

/** A file that was copied in keeps its old modification time, so its change time counts too. */
async function changedSince(path: string, since: number, maxBytes: number): Promise<boolean> {
  const { mtimeMs, ctimeMs, size } = await lstat(path);
  return Math.max(mtimeMs, ctimeMs) >= since && size <= maxBytes;
}
