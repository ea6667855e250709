import { blockStateNamespace } from '../../../org/chats/stores/chat-dependents.ts';
import type { Database } from '../../../storage/database.ts';

/** Of the table `kv`, only the states of blocks are shared. */
export function markBlockChanges(db: Database): void {
  const trigger = (name: string, when: string, row: 'OLD' | 'NEW') =>
    `CREATE TEMP TRIGGER sync_blocks_${name} AFTER ${when} ON main.kv WHEN ${row}.ns = '${blockStateNamespace}'
     BEGIN INSERT INTO sync_marks VALUES ('blocks', ${row}.key, sync_now())
       ON CONFLICT DO UPDATE SET at = max(at, excluded.at); END;`;
  db.exec(
    [
      trigger('added', 'INSERT', 'NEW'),
      trigger('changed', 'UPDATE OF value', 'NEW'),
      trigger('removed', 'DELETE', 'OLD'),
    ].join('\n'),
  );
}
