import { splitThread } from '../../../common/threads.ts';
import type { Database } from '../../storage/database.ts';
import { rowColumns } from './record-row.ts';

/** The thread of a split's part ends with it, on the PC where it ran. */
export const travels = `conversation_id NOT GLOB '${splitThread('*')}'`;

/** An item goes out while its turn runs, and takes the turn's state along. Of these newest rows one goes again at the end. */
const newest = 2000;

/** As `markChanges` does for the shared tables, whose rows have a key of one column. */
export function markRecordChanges(db: Database): void {
  const mark = (row: 'OLD' | 'NEW') => `BEGIN
    INSERT INTO sync_marks VALUES ('record', ${rowKey(row)}, sync_now())
    ON CONFLICT DO UPDATE SET at = max(at, excluded.at); END;`;
  const trigger = (name: string, when: string, row: 'OLD' | 'NEW', condition = 'TRUE') =>
    `CREATE TEMP TRIGGER sync_record_${name} AFTER ${when} ON main.context_items
     WHEN ${row}.${travels} AND (${condition}) ${mark(row)}`;
  const ended = `CREATE TEMP TRIGGER sync_record_run_ended AFTER UPDATE OF status ON main.runs
    WHEN NEW.device_id IS NULL AND OLD.ended_at IS NULL AND NEW.ended_at IS NOT NULL BEGIN
    INSERT INTO sync_marks SELECT 'record', ${rowKey('c')}, sync_now() FROM context_items c
      WHERE c.rowid > (SELECT max(rowid) FROM context_items) - ${newest}
        AND c.run_id = NEW.id AND c.ref GLOB 'item:*' AND c.${travels} ORDER BY c.rowid DESC LIMIT 1
    ON CONFLICT DO UPDATE SET at = max(at, excluded.at); END;`;
  const names = rowColumns.map(({ name }) => `"${name}"`);
  const differ = names.map((name) => `OLD.${name} IS NOT NEW.${name}`).join(' OR ');
  db.exec(
    [
      trigger('added', 'INSERT', 'NEW'),
      trigger('changed', `UPDATE OF ${names}`, 'NEW', differ),
      trigger('renamed', 'UPDATE OF item_id', 'OLD', 'OLD.item_id <> NEW.item_id'),
      trigger('removed', 'DELETE', 'OLD'),
      ended,
    ].join('\n'),
  );
}

export function rowKey(row: string): string {
  return `${row}.agent_id || '/' || ${row}.conversation_id || '/' || ${row}.item_id`;
}
