import { splitThread } from '../../../common/threads.ts';
import type { Database } from '../../storage/database.ts';
import { rowColumns } from './record-row.ts';

/** The thread of a split's part ends with it, on the PC where it ran. */
export const travels = `conversation_id NOT GLOB '${splitThread('*')}'`;

/** As `markChanges` does for the shared tables, whose rows have a key of one column. */
export function markRecordChanges(db: Database): void {
  const mark = (row: 'OLD' | 'NEW') => `BEGIN
    INSERT INTO sync_marks VALUES ('record', ${rowKey(row)}, sync_now())
    ON CONFLICT DO UPDATE SET at = max(at, excluded.at); END;`;
  const trigger = (name: string, when: string, row: 'OLD' | 'NEW', condition = 'TRUE') =>
    `CREATE TEMP TRIGGER sync_record_${name} AFTER ${when} ON main.context_items
     WHEN ${row}.${travels} AND (${condition}) ${mark(row)}`;
  const names = rowColumns.map((name) => `"${name}"`);
  const differ = names.map((name) => `OLD.${name} IS NOT NEW.${name}`).join(' OR ');
  db.exec(
    [
      trigger('added', 'INSERT', 'NEW'),
      trigger('changed', `UPDATE OF ${names}`, 'NEW', differ),
      trigger('renamed', 'UPDATE OF item_id', 'OLD', 'OLD.item_id <> NEW.item_id'),
      trigger('removed', 'DELETE', 'OLD'),
    ].join('\n'),
  );
}

export function rowKey(row: string): string {
  return `${row}.agent_id || '/' || ${row}.conversation_id || '/' || ${row}.item_id`;
}
