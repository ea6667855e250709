import { jsonObject, type Row, toJson } from '../../../../common/columns.ts';
import type { Database } from '../../database.ts';
import { canonicalHash } from '../../sync-units/canonical-hash.ts';

/** By part, which is its columns with "|" between them: when it was changed, and what it said then. */
type Noted = Record<string, { at: number; h: string }>;

const maxPlain = 100;
const tablesWithParts = [
  'accounts',
  'agents',
  'calendar_events',
  'conversations',
  'people',
  'schedules',
  'spaces',
  'tasks',
];

/**
 * The parts of a record were dated when PCs linked up, by a look at what they said; now each write dates its own. What was
 * changed since the last link-up has the time of its mark. Parts that were not told apart before start with the record, or
 * with its mark when the change can only have been one of theirs.
 */
export function partTimes(db: Database): void {
  const marked = `INSERT INTO kv (ns, key, value, updated_at)
    SELECT 'sync.part-times', kind || '/' || key, json_object('', max(marks.at, units.at)), 0
    FROM sync_marks marks JOIN sync_units units USING (kind, key) WHERE kind IN (SELECT value FROM json_each(?))`;
  db.run(marked, [toJson(tablesWithParts)]);
  const records = db.all<{ key: string; value: string }>("SELECT key, value FROM kv WHERE ns = 'sync.row-times'");
  for (const { key, value } of records) {
    const noted = jsonObject<Noted>(value);
    const [table = '', id = ''] = key.split(/\/(.*)/s);
    if (!noted || !['agents', 'conversations', 'tasks'].includes(table)) continue;
    const unit = db.get('SELECT at FROM sync_units WHERE kind = ? AND key = ?', [table, id]);
    const mark = db.get('SELECT at FROM sync_marks WHERE kind = ? AND key = ?', [table, id]);
    const row = mark && db.get(`SELECT * FROM ${table} WHERE id = ?`, [id]);
    const changed = Object.keys(noted).filter((part) => row && printOf(db, row, part) !== noted[part]?.h);
    const times = Object.entries(noted).map(([part, { at }]) => [
      part,
      changed.includes(part) ? Number(mark?.at) : Math.max(0, at),
    ]);
    const rest = Math.max(Number(unit?.at ?? 0), row && changed.length === 0 ? Number(mark?.at) : 0);
    db.run("INSERT OR REPLACE INTO kv (ns, key, value, updated_at) VALUES ('sync.part-times', ?, ?, 0)", [
      key,
      toJson({ '': rest, ...Object.fromEntries(times) }),
    ]);
  }
  db.run("DELETE FROM kv WHERE ns = 'sync.row-times'");
}

function printOf(db: Database, row: Row, part: string): string {
  const told = (column: string) => {
    if (column === 'status' && 'device_id' in row) return row.status === 'paused' ? 'paused' : 'idle';
    if (column === 'device_id') return row.device_id ?? db.get('SELECT id FROM devices WHERE self = 1')?.id;
    return row[column];
  };
  const texts = part.split('|').map((column) => String(told(column) ?? ''));
  return texts.map((text) => (text.length > maxPlain ? canonicalHash(text) : text)).join('|');
}
