import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import { wordsInFiles } from '../../security/gate/words-in-files.ts';
import type { Database } from '../../storage/database.ts';

/** What of the table `kv` is shared, by its sync kind. */
const sharedNamespaces = { blocks: blockStateNamespace, words: wordsInFiles };

export function markKvChanges(db: Database): void {
  for (const [kind, namespace] of Object.entries(sharedNamespaces)) {
    const trigger = (name: string, when: string, row: 'OLD' | 'NEW') =>
      `CREATE TEMP TRIGGER sync_${kind}_${name} AFTER ${when} ON main.kv WHEN ${row}.ns = '${namespace}'
       BEGIN INSERT INTO sync_marks VALUES ('${kind}', ${row}.key, sync_now())
         ON CONFLICT DO UPDATE SET at = max(at, excluded.at); END;`;
    db.exec(
      [
        trigger('added', 'INSERT', 'NEW'),
        trigger('changed', 'UPDATE OF value', 'NEW'),
        trigger('removed', 'DELETE', 'OLD'),
      ].join('\n'),
    );
  }
}
