import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { resourcesDir } from '../../scripts/folders.ts';
import { writeFiles } from '../../tests/support/folder-files.ts';
import { memoryLog } from '../../tests/support/memory-log.ts';
import { tempFolder } from '../../tests/support/temp-folder.ts';
import { migrateSchema } from '../storage/data-file/migrate-schema.ts';
import { type DataPaths, databaseFile, ensureDataFolders, makeDataPaths } from '../storage/data-paths.ts';
import { Database } from '../storage/database.ts';
import { writeBackup } from './write-backup.ts';

/** A company's folders without a runtime. Each of its texts and one row of its database hold the word. */
export function writtenCompany(word: string): DataPaths {
  const [data, workspace] = [tempFolder(), tempFolder()];
  const paths = ensureDataFolders(makeDataPaths({ data, workspace, resources: resourcesDir }));
  writeFiles(data, {
    'settings.json': word,
    'agents/1.1.2/SYSTEM.md': word,
    'agents/1.1.2/notes/plan.txt': word,
    'memory/company/rent.md': word,
    'blobs/ab/abcd': word,
    'secrets/web.md': word,
  });
  writeFiles(workspace, { 'skills/bill/SKILL.md': word, 'agents/1.1.2/skills/own/SKILL.md': word });
  withDatabase(paths, (db) => {
    migrateSchema(db);
    db.run("INSERT INTO kv (ns, key, value, updated_at) VALUES ('test', 'word', ?, 1)", [word]);
  });
  return paths;
}

export function withDatabase<T>(paths: Pick<DataPaths, 'data'>, work: (db: Database) => T): T {
  const db = new Database(databaseFile(paths));
  try {
    return work(db);
  } finally {
    db.close();
  }
}

export function backUp(paths: DataPaths, dir?: string) {
  return writeBackup({ paths, now: Date.now(), log: memoryLog() }, dir);
}

const bookkeeping = /^(?:before-|backups|restore-|ostrel\.db|runtime\.key|logs|tmp|accounts|engine-cwd)/;

/** What the company holds: every text of its folders, and the word of its database. */
export function contentOf(paths: DataPaths): Record<string, string> {
  const word = withDatabase(paths, (db) => db.get("SELECT value FROM kv WHERE ns = 'test'")?.value);
  return { database: String(word), ...textsIn(paths.data), ...textsIn(paths.workspace) };
}

function textsIn(folder: string): Record<string, string> {
  const names = readdirSync(folder, { recursive: true, encoding: 'utf8', withFileTypes: true });
  const texts = names.flatMap((entry) => {
    const path = join(entry.parentPath, entry.name);
    const name = path.slice(folder.length + 1);
    if (bookkeeping.test(name) || entry.isDirectory()) return [];
    return [[name, entry.isSymbolicLink() ? `-> ${readlinkSync(path)}` : readFileSync(path, 'utf8')]];
  });
  return Object.fromEntries(texts);
}
