// Writes all that can still be read of a damaged database into a new one. Prints { lost } or { failure } as JSON: `lost` has
// the tables with missing rows, and of each how many are missing, or null where nothing tells.
// Arguments: the SQLite library's main file, the damaged database and the new file.
import { createRequire } from 'node:module';

const [library, file, target] = process.argv.slice(2);
const Sqlite = createRequire(library)(library);

/** So that a table which is lost as a whole doesn't take minutes. */
const mostGaps = 50_000;
const lastRowId = 2n ** 63n - 1n;

const quoted = (name) => `"${name.replaceAll('"', '""')}"`;

function rescue(source, rescued) {
  const tables = source.pragma('table_list').filter(({ schema }) => schema === 'main');
  const named = (type) => tables.filter((table) => table.type === type).map(({ name }) => name);
  const shadows = new Set(named('shadow'));
  const parts = source.prepare('SELECT type, name, tbl_name AS of, sql FROM sqlite_schema WHERE sql IS NOT NULL').all();
  const make = (...types) => {
    for (const { type, name, of, sql } of parts)
      if (types.includes(type) && !shadows.has(of) && !name.startsWith('sqlite_')) rescued.exec(sql);
  };
  make('table');
  // A damaged page may make up rows, which unique indexes refuse.
  make('index');
  const lost = {};
  for (const name of named('table')) {
    if (name.startsWith('sqlite_')) continue;
    const { isWhole, rows } = copyRows(source, rescued, name);
    if (!isWhole) lost[name] = missingRows(source, name, rows);
  }
  // Full-text tables index the words anew.
  for (const name of named('virtual')) copyRows(source, rescued, name, `${name}_content`);
  if (named('table').includes('sqlite_sequence')) {
    rescued.exec('DELETE FROM sqlite_sequence');
    copyRows(source, rescued, 'sqlite_sequence');
  }
  // Only now, since they would take each row for a change.
  make('trigger', 'view');
  return lost;
}

/** Its index may be whole where a table is not. */
function missingRows(source, table, rows) {
  try {
    const missing = source.prepare(`SELECT count(*) FROM ${quoted(table)}`).pluck().get() - rows;
    return missing > 0 ? missing : null;
  } catch {
    return null;
  }
}

function copyRows(source, rescued, table, from = table) {
  const columns = rescued.pragma(`table_xinfo(${quoted(table)})`).filter(({ hidden }) => hidden === 0);
  const names = columns.map(({ name }) => quoted(name));
  const hasRowIds = !rescued.pragma(`table_list(${quoted(table)})`)[0].wr;
  if (hasRowIds) names.unshift('rowid');
  const insert = rescued.prepare(`INSERT OR IGNORE INTO ${quoted(table)} (${names}) VALUES (${names.map(() => '?')})`);
  let rows = 0;
  const take = (row) => {
    rows += insert.run(row).changes;
  };
  const select = (rest) =>
    source
      .prepare(`SELECT ${from === table ? names : '*'} FROM ${quoted(from)} ${rest}`)
      .raw()
      .safeIntegers();
  const key = columns.filter(({ pk }) => pk > 0).map(({ name }) => quoted(name));
  const isWhole = hasRowIds
    ? takeByRowId(select, take, () => indexedRowIds(source, from))
    : takeAll(select(`ORDER BY ${key}`), [], take) || (takeAll(select(`ORDER BY ${key.join(' DESC, ')} DESC`), [], take), false);
  return { isWhole, rows };
}

/** The first and last row of which an index knows. Any row where none is whole. */
function indexedRowIds(source, table) {
  try {
    // The sign keeps SQLite from looking at the ends of the table itself.
    const ends = source.prepare(`SELECT min(+rowid), max(+rowid) FROM ${quoted(table)}`).raw().safeIntegers().get();
    return ends[0] === null ? [1n, 0n] : ends;
  } catch {
    return [-lastRowId, lastRowId];
  }
}

/**
 * Reads from both ends of a range up to what is damaged, then on in both halves of what is left, where there may be rows.
 * Says whether nothing was damaged.
 */
function takeByRowId(select, take, indexed) {
  const inOrder = (order) => select(`NOT INDEXED WHERE rowid BETWEEN ? AND ? ORDER BY rowid ${order}`);
  const [up, down] = [inOrder('ASC'), inOrder('DESC')];
  const gaps = [[-lastRowId, 0n]];
  for (let first = 1n; first <= lastRowId; first *= 2n) gaps.push([first, first * 2n - 1n]);
  let ends;
  for (let at = 0; at < gaps.length && at < mostGaps; at++) {
    let [first, last] = gaps[at];
    const fromFirst = (row) => {
      take(row);
      first = row[0] + 1n;
    };
    const fromLast = (row) => {
      take(row);
      last = row[0] - 1n;
    };
    if (takeAll(up, [first, last], fromFirst)) continue;
    ends ??= indexed();
    takeAll(down, [first, last], fromLast);
    const middle = (first + last) / 2n;
    if (first < last && first <= ends[1] && last >= ends[0]) gaps.push([first, middle], [middle + 1n, last]);
  }
  return ends === undefined;
}

/** Says whether no damage was met. */
function takeAll(statement, range, take) {
  const rows = statement.iterate(...range);
  for (;;) {
    let next;
    try {
      next = rows.next();
    } catch (error) {
      if (String(error.code).startsWith('SQLITE_CORRUPT')) return false;
      throw error;
    }
    if (next.done) return true;
    take(next.value);
  }
}

let answer;
try {
  const source = new Sqlite(file, { readonly: true, timeout: 5000 });
  // Else SQLite refuses a file that lacks its last pages as a whole.
  source.unsafeMode().pragma('writable_schema = ON');
  const rescued = new Sqlite(target);
  rescued.pragma('foreign_keys = OFF');
  rescued.pragma('synchronous = OFF');
  answer = { lost: rescued.transaction(() => rescue(source, rescued))() };
  rescued.close();
  source.close();
} catch (error) {
  answer = { failure: `${error.code ?? ''} ${error.message}`.trim() };
}
process.stdout.write(JSON.stringify(answer));
