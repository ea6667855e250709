import { filesHolding } from './folder-files.ts';
import type { RuntimeProcess } from './runtime-process.ts';

/** The tables and files that hold the word. */
export function placesOf(runtime: RuntimeProcess, word: string): string[] {
  const tables = runtime.withData((db) =>
    db
      .all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE '%_fts_%'")
      .flatMap(({ name }) => (JSON.stringify(db.all(`SELECT * FROM "${name}"`)).includes(word) ? name : [])),
  );
  return [...tables, ...filesHolding(runtime.data, word).filter((name) => !name.startsWith('ostrel.db'))];
}
