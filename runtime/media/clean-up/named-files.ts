import { toJson } from '../../../common/columns.ts';
import type { Database } from '../../storage/database.ts';
import { libraryOfOthers } from './library-of-others.ts';
import { memoryBlobsNamespace } from './memory-blobs.ts';
import { reclaimNamespace } from './reclaim-queue.ts';

/** The stored files that lines, other records, notes and the libraries of the person's PCs name, without reading any text. */
export function namedFiles(db: Database): string[] {
  const texts = db.all('SELECT value FROM kv WHERE ns IN (?, ?)', [memoryBlobsNamespace, libraryOfOthers]);
  const inTexts = texts.flatMap(({ value }) => String(value).match(/\b[0-9a-f]{64}\b/g) ?? []);
  const rows = db.all(
    `SELECT id FROM files
     WHERE id IN (SELECT value ->> '$.fileId' FROM messages, json_each(attachments) WHERE attachments <> '[]')
       OR id IN (SELECT value ->> '$.original' FROM messages, json_each(attachments) WHERE instr(attachments, '"original"'))
       OR id IN (SELECT key FROM kv WHERE ns = ? AND value ->> '$.watched')
       OR id IN (SELECT value FROM json_each(?))`,
    [reclaimNamespace, toJson(inTexts)],
  );
  return rows.map(({ id }) => String(id));
}
