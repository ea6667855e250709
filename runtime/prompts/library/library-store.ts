import { mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { tryParseJson } from '../../../common/json.ts';
import { stringList } from '../../../common/text/front-matter.ts';
import { Database } from '../../storage/database.ts';
import { nonDocuments } from '../skills/skill-paths.ts';
import type { LibraryEntry } from './library-entry.ts';

export interface LibraryFilter {
  kind?: LibraryEntry['kind'];
  noScripts?: boolean;
}

type EntryRow = Omit<LibraryEntry, 'files'> & { files: string };

const schemaVersion = 2;

const schema = `
  CREATE TABLE catalog (
    id TEXT PRIMARY KEY NOT NULL, kind TEXT NOT NULL, name TEXT NOT NULL, description TEXT NOT NULL,
    license TEXT NOT NULL, author TEXT NOT NULL, repo TEXT NOT NULL, path TEXT NOT NULL, commit_id TEXT NOT NULL,
    hash TEXT NOT NULL, files TEXT NOT NULL, scripts INTEGER NOT NULL, gh_stars INTEGER NOT NULL,
    rating_sum REAL NOT NULL, votes INTEGER NOT NULL, uses INTEGER NOT NULL, updated TEXT NOT NULL, owner TEXT NOT NULL
  );
  CREATE VIRTUAL TABLE catalog_fts USING fts5(id UNINDEXED, name, description, tokenize = 'unicode61 remove_diacritics 2');
  CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
  PRAGMA user_version = ${schemaVersion};`;

const entryColumns = `c.id, kind, c.name, c.description, license, author, repo, path, commit_id AS "commit", hash, files,
  gh_stars AS ghStars, rating_sum AS stars, votes, uses, updated, owner`;
const filtered = "(:kind = '' OR kind = :kind) AND scripts <= :scripts";

/** This PC's copy of the library's catalogue, in a file of its own. Nothing in it is the company's. */
export class LibraryStore {
  readonly #db: Database;

  /** A file of another schema, or one that cannot be read, is made anew: the next sync fills it. */
  constructor(file: string) {
    mkdirSync(dirname(file), { recursive: true });
    const existing = attempt(() => openCatalog(file));
    if (!existing) for (const ending of ['', '-wal', '-shm']) rmSync(file + ending, { force: true });
    this.#db = existing ?? openCatalog(file);
  }

  close(): void {
    this.#db.close();
  }

  meta(key: 'sha256' | 'lastSync'): string {
    return this.#db.get<{ value: string }>('SELECT value FROM meta WHERE key = ?', [key])?.value ?? '';
  }

  setMeta(key: 'sha256' | 'lastSync', value: string): void {
    this.#db.run('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)', [key, value]);
  }

  count(): number {
    return this.#count('catalog');
  }

  countMatches(query: string): number {
    return this.#count('catalog_fts WHERE catalog_fts MATCH ?', [query]);
  }

  /** How many entries each of these repositories has; one without any is left out. */
  repoCounts(repos: readonly string[]): Map<string, number> {
    const rows = this.#db.all<{ repo: string; n: number }>(
      "SELECT repo, count(*) AS n FROM catalog WHERE repo != '' AND repo IN (SELECT value FROM json_each(?)) GROUP BY repo",
      [JSON.stringify(repos)],
    );
    return new Map(rows.map(({ repo, n }) => [repo, n]));
  }

  get(id: string): LibraryEntry | undefined {
    const row = this.#db.get<EntryRow>(`SELECT ${entryColumns} FROM catalog c WHERE id = ?`, [id]);
    return row && entryFromRow(row);
  }

  /** The best matches first; `strength` is greater for a better one. */
  matching(query: string, filter: LibraryFilter): { entry: LibraryEntry; strength: number }[] {
    return this.#db
      .all<EntryRow & { strength: number }>(
        `SELECT ${entryColumns}, -bm25(catalog_fts, 0, 8, 4) AS strength
         FROM catalog_fts JOIN catalog c ON c.rowid = catalog_fts.rowid
         WHERE catalog_fts MATCH :query AND ${filtered} ORDER BY strength DESC LIMIT 200`,
        { query, ...filterParams(filter) },
      )
      .map(({ strength, ...row }) => ({ entry: entryFromRow(row), strength }));
  }

  bestRated(filter: LibraryFilter): LibraryEntry[] {
    const sql = `SELECT ${entryColumns} FROM catalog c WHERE ${filtered}
      ORDER BY (rating_sum + 15) / (votes + 5) DESC, gh_stars DESC LIMIT 2000`;
    return this.#db.all<EntryRow>(sql, filterParams(filter)).map(entryFromRow);
  }

  /** Of two entries with one id the later one stays. */
  replaceRows(entries: readonly LibraryEntry[], sha256: string): void {
    this.#db.tx(() => {
      this.#db.exec('DELETE FROM catalog; DELETE FROM catalog_fts');
      for (const { files, owner = '', ...entry } of entries) {
        this.#db.run(
          `INSERT OR REPLACE INTO catalog VALUES (:id, :kind, :name, :description, :license, :author, :repo, :path,
             :commit, :hash, :files, :scripts, :ghStars, :stars, :votes, :uses, :updated, :owner)`,
          { ...entry, owner, files: JSON.stringify(files), scripts: Number(nonDocuments(files).length > 0) },
        );
      }
      this.#db.run(
        'INSERT INTO catalog_fts (rowid, id, name, description) SELECT rowid, id, name, description FROM catalog',
      );
      this.setMeta('sha256', sha256);
    });
  }

  #count(from: string, params: string[] = []): number {
    return this.#db.get<{ n: number }>(`SELECT count(*) AS n FROM ${from}`, params)?.n ?? 0;
  }
}

function openCatalog(file: string): Database {
  const db = new Database(file);
  try {
    const version = db.get('PRAGMA user_version')?.user_version;
    if (version === 0) db.tx(() => db.exec(schema));
    else if (version !== schemaVersion) throw new Error('The catalogue has another schema.');
    return db;
  } catch (error) {
    db.close();
    throw error;
  }
}

function filterParams({ kind, noScripts }: LibraryFilter) {
  return { kind: kind ?? '', scripts: noScripts ? 0 : 1 };
}

function entryFromRow({ files, owner, ...row }: EntryRow): LibraryEntry {
  return { ...row, files: stringList(tryParseJson(files)), ...(owner && { owner }) };
}
