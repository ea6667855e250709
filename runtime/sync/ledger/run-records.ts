import { jsonObject, type Row, toJson } from '../../../common/columns.ts';
import { newId } from '../../../common/ids.ts';
import { asObjects, type JsonObject } from '../../../common/json.ts';
import type { Services } from '../../services.ts';
import type { Database, SqlValue } from '../../storage/database.ts';
import { isHomeTurn } from '../../visibility/words-nearby.ts';

const runColumns = ['id', 'agent_id', 'conversation_id', 'trigger', 'status', 'started_at', 'ended_at'];
const itemColumns = ['id', 'run_id', 'seq', 'kind', 'name', 'data', 'effect_status', 'idem_key', 'created_at'];
const itemKinds = ['tool_call', 'tool_result', 'reasoning', 'note', 'plan', 'error'];
const effects = ['none', 'pending', 'unknown', 'confirmed', 'failed'];
const finished = ['done', 'failed', 'interrupted'];

/** Entries of the journal as they travel: the columns of their tables. */
export interface RunRecords {
  runs: Row[];
  items: Row[];
}

/** The items with the call of each tool result, and their runs. */
export function runRecords(db: Database, itemIds: readonly string[]): RunRecords {
  const named = (columns: string[], of: string) => columns.map((name) => `${of}."${name}"`).join();
  // A result names its call by the call's id, which the call's own key ends with.
  const items = db.all(
    `WITH wanted AS (SELECT * FROM run_items WHERE id IN (SELECT value FROM json_each(:ids)))
     SELECT ${named(itemColumns, 'w')} FROM wanted w
     UNION SELECT ${named(itemColumns, 'c')} FROM wanted w JOIN run_items c
       ON w.kind = 'tool_result' AND c.idem_key = w.run_id || ':' || (w.data ->> '$.callId')`,
    { ids: toJson(itemIds) },
  );
  const sql = `SELECT ${named(runColumns, 'r')}, route FROM runs r WHERE id IN (SELECT value FROM json_each(?))`;
  const runs = db.all(sql, [toJson([...new Set(items.map((item) => item.run_id))])]);
  return { items, runs: runs.map((run) => ({ ...run, route: routeForOtherPcs(run) })) };
}

/** Of why it ran where it did, other PCs need to know no more than that its words stay at home. */
function routeForOtherPcs({ route }: JsonObject): string | null {
  const fields = jsonObject<JsonObject>(route);
  return isHomeTurn({ route: fields }) ? toJson({ home: true, apart: fields?.apart === true }) : null;
}

/**
 * Takes in what another PC has journalled. Gives the new ids of the items whose id another run has here; without
 * `newIds` these are left out.
 */
export function importRunRecords(
  { db }: Pick<Services, 'db'>,
  given: JsonObject,
  { from, newIds = false }: { from: string; newIds?: boolean },
): Map<string, string> {
  const renamed = new Map<string, string>();
  for (const run of asObjects(given.runs).filter(isRun)) importRun(db, run, from);
  for (const item of asObjects(given.items).filter(isItem)) {
    const holder = db.get('SELECT run_id FROM run_items WHERE id = ?', [item.id as string]);
    const isTaken = holder !== undefined && holder.run_id !== item.run_id;
    if (isTaken && !newIds) continue;
    const known =
      isTaken && db.get('SELECT id FROM run_items WHERE run_id = ? AND seq = ?', [item.run_id, item.seq] as string[]);
    const id = isTaken ? String((known || undefined)?.id || newId('ri', Number(item.created_at))) : String(item.id);
    if (isTaken) renamed.set(String(item.id), id);
    importItem(db, { ...item, id });
  }
  return renamed;
}

function importRun(db: Database, run: JsonObject, from: string): void {
  // A run of this PC's own keeps what it says here.
  db.run(
    `INSERT INTO runs (${quoted(runColumns)}, route, device_id) VALUES (${runColumns.map((name) => `:${name}`)}, :route, :from)
     ON CONFLICT (id) DO UPDATE SET status = excluded.status, ended_at = excluded.ended_at
     WHERE device_id IS NOT NULL AND status = 'unknown' AND excluded.status IN ('${finished.join("','")}')`,
    // It does not run here: a start would take it for one that this PC had left open.
    {
      ...cells(run, runColumns),
      route: routeForOtherPcs(run),
      from,
      status: finished.includes(String(run.status)) ? String(run.status) : 'unknown',
    },
  );
}

function importItem(db: Database, item: JsonObject): void {
  const changing = ['data', 'effect_status'].map((name) => `${name} = excluded.${name}`);
  db.run(
    `INSERT INTO run_items (${quoted(itemColumns)}) SELECT ${itemColumns.map((name) => `:${name}`)}
     WHERE EXISTS (SELECT 1 FROM runs WHERE id = :run_id)
       AND NOT EXISTS (SELECT 1 FROM run_items WHERE idem_key = :idem_key AND id <> :id)
     ON CONFLICT (id) DO UPDATE SET ${changing} WHERE run_id = excluded.run_id
       AND EXISTS (SELECT 1 FROM runs r WHERE r.id = excluded.run_id AND r.device_id IS NOT NULL)`,
    cells(item, itemColumns),
  );
}

function isRun(run: JsonObject): boolean {
  const texts = ['id', 'agent_id', 'trigger', 'status'];
  return texts.every((name) => isId(run[name])) && ['started_at', 'ended_at'].every((name) => isCount(run[name] ?? 0));
}

function isItem(item: JsonObject): boolean {
  return (
    [item.id, item.run_id].every(isId) &&
    [item.seq, item.created_at].every(isCount) &&
    itemKinds.includes(String(item.kind)) &&
    (item.effect_status == null || effects.includes(String(item.effect_status))) &&
    jsonObject(item.data) !== undefined
  );
}

function isId(value: unknown): boolean {
  return typeof value === 'string' && value !== '' && value.length <= 200;
}

function isCount(value: unknown): boolean {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

function cells(record: JsonObject, columns: string[]): Record<string, SqlValue> {
  const plain = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? value : null);
  return Object.fromEntries(columns.map((name) => [name, plain(record[name])]));
}

function quoted(columns: string[]): string {
  return columns.map((name) => `"${name}"`).join();
}
