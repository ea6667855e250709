import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { asObject, type JsonObject, tryParseJson } from '../../common/json.ts';
import type { DataPaths } from '../storage/data-paths.ts';

type Resources = Pick<DataPaths, 'resources'>;

/** One consistent copy of a database that may be in use. Gives its schema. */
export function copyDatabase(paths: Resources, file: string, target: string): Promise<number> {
  return schemaBy(paths, 'copy', file, target);
}

/** Gives the schema of a database that is whole, and fails for a damaged one. */
export function checkDatabase(paths: Resources, file: string): Promise<number> {
  return schemaBy(paths, 'check', file);
}

/** By table: how many of its rows are lost, or null where nothing tells. */
export type LostRows = Record<string, number | null>;

/** Writes all that can still be read of a damaged database into a new file. */
export async function rescueDatabase(paths: Resources, file: string, target: string): Promise<LostRows> {
  const { lost } = await runProgram(paths, 'rescue-database.mjs', file, target);
  return asObject(lost) as LostRows;
}

async function schemaBy(paths: Resources, ...task: string[]): Promise<number> {
  const { schema } = await runProgram(paths, 'database-copy.mjs', ...task);
  return Number(schema);
}

function runProgram({ resources }: Resources, name: string, ...task: string[]): Promise<JsonObject> {
  const library = createRequire(import.meta.url).resolve('better-sqlite3');
  const program = join(resources, 'programs', name);
  return new Promise((resolve, reject) => {
    execFile(process.execPath, [program, library, ...task], { env: {}, windowsHide: true }, (error, output) => {
      const answer = asObject(tryParseJson(output));
      if (!error && Object.keys(answer).length > 0 && answer.failure === undefined) resolve(answer);
      else reject(new Error(String(answer.failure ?? 'The database program ended early.'), { cause: error }));
    });
  });
}
