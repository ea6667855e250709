import { execFile } from 'node:child_process';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { asNumber, asObject, tryParseJson } from '../../common/json.ts';
import type { DataPaths } from '../storage/data-paths.ts';

type Resources = Pick<DataPaths, 'resources'>;

/** One consistent copy of a database that may be in use. Gives its schema. */
export function copyDatabase(paths: Resources, file: string, target: string): Promise<number> {
  return runProgram(paths, 'copy', file, target);
}

/** Gives the schema of a database that is whole, and fails for a damaged one. */
export function checkDatabase(paths: Resources, file: string): Promise<number> {
  return runProgram(paths, 'check', file);
}

function runProgram({ resources }: Resources, ...task: string[]): Promise<number> {
  const library = createRequire(import.meta.url).resolve('better-sqlite3');
  const program = join(resources, 'programs', 'database-copy.mjs');
  return new Promise((resolve, reject) => {
    execFile(process.execPath, [program, library, ...task], { env: {}, windowsHide: true }, (error, output) => {
      const { schema, failure } = asObject(tryParseJson(output));
      const known = asNumber(schema);
      if (known !== undefined) resolve(known);
      else reject(new Error(String(failure ?? 'The database program ended early.'), { cause: error }));
    });
  });
}
