import { jsonObject, type Row, toJson } from '../../../../common/columns.ts';
import type { Database } from '../../database.ts';
import { canonicalHash } from '../../sync-units/canonical-hash.ts';

/** By part, which is its columns with "|" between them: when it was changed, and what it said then. */
type Noted = Record<string, { at: number; h: string }>;

const maxPlain = 100;

/**
 * The parts of a record were dated when PCs linked up, by a look at what they said; now each write dates its own. What was
 * changed since the last link-up has the time of its mark. Parts that were not told apart before start with the record.
 */
export function partTimes(db: Database): void {
  const records = db.all<{ key: string; value: string }>("SELECT key, value FROM kv WHERE ns = 'sync.row-times'");
  for (const { key, value } of records) {
    const noted = jsonObject<Noted>(value);
    const [table = '', id = ''] = key.split(/\/(.*)/s);
    if (!noted || !['agents', 'conversations', 'tasks'].includes(table)) continue;
    const unit = db.get('SELECT at FROM sync_units WHERE kind = ? AND key = ?', [table, id]);
    const mark = db.get('SELECT at FROM sync_marks WHERE kind = ? AND key = ?', [table, id]);
    const row = mark && db.get(`SELECT * FROM ${table} WHERE id = ?`, [id]);
    const times = Object.entries(noted).map(([part, { at, h }]) => {
      const isChanged = row !== undefined && printOf(db, row, part) !== h;
      return [part, isChanged ? Number(mark?.at) : Math.max(0, at)];
    });
    db.run("INSERT OR REPLACE INTO kv (ns, key, value, updated_at) VALUES ('sync.part-times', ?, ?, 0)", [
      key,
      toJson({ '': Number(unit?.at ?? 0), ...Object.fromEntries(times) }),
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
