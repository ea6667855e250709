// Copies a company's database while its runtime works on it, or looks whether a copy is whole. SQLite does both in one
// long step, for which the runtime must not stand still. Prints { schema } or { failure } as JSON.
// Arguments: the SQLite library's main file, "copy" or "check", the database, and for "copy" the new file.
import { closeSync, fsyncSync, openSync } from 'node:fs';
import { createRequire } from 'node:module';

const [library, task, file, target] = process.argv.slice(2);
const Sqlite = createRequire(library)(library);

/** 0 when the file does not say. */
function schemaOf(database) {
  const hasMeta = database.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'meta'").get();
  const row = hasMeta && database.prepare("SELECT value FROM meta WHERE key = 'schema'").get();
  return Number(row?.value) || 0;
}

function copy() {
  const source = new Sqlite(file, { readonly: true, timeout: 5000 });
  // Unlike the copying of its files, this takes one state of the database, whoever writes meanwhile.
  source.prepare('VACUUM INTO ?').run(target);
  source.close();
  const written = new Sqlite(target);
  written.pragma('journal_mode = DELETE');
  const schema = schemaOf(written);
  written.close();
  const handle = openSync(target, 'r+');
  fsyncSync(handle);
  closeSync(handle);
  return { schema };
}

function check() {
  const database = new Sqlite(file, { readonly: true });
  const [problem] = database.pragma('quick_check(1)', { simple: false });
  if (problem.quick_check !== 'ok') throw new Error(problem.quick_check);
  return { schema: schemaOf(database) };
}

let answer;
try {
  answer = task === 'copy' ? copy() : check();
} catch (error) {
  answer = { failure: `${error.code ?? ''} ${error.message}`.trim() };
}
process.stdout.write(JSON.stringify(answer));
