import type { Database } from '../../../storage/database.ts';
import { listedColumns } from '../../../storage/numbers/user-records.ts';

const deviceFacts = 'n, user_n, kind, name, public_key, comm_only, added_by, added_at, revoked_at';

/**
 * An entry of the numbers lists repeats what the record of its user or device says, so a change of that one is marked as
 * a change of the entry too. What sync itself changes there is then a consequence, and no news to others.
 */
export function markListChanges(db: Database): void {
  const latest = 'ON CONFLICT DO UPDATE SET at = max(at, excluded.at);';
  const entry = (list: string) => `INSERT INTO sync_marks VALUES ('${list}', NEW.n, sync_now()) ${latest}`;
  const userOf = (row: 'OLD' | 'NEW') =>
    `INSERT INTO sync_marks SELECT 'users', n, sync_now() FROM main.users WHERE ref = ${row}.id ${latest}`;
  const trigger = (name: string, when: string, step: string) =>
    `CREATE TEMP TRIGGER sync_list_${name} AFTER ${when} BEGIN ${step} END;`;
  db.exec(
    [
      trigger('user_added', 'INSERT ON main.users', entry('users')),
      trigger('user_changed', 'UPDATE ON main.users', entry('users')),
      trigger('device_added', 'INSERT ON main.devices WHEN NEW.n IS NOT NULL', entry('devices')),
      trigger('device_changed', `UPDATE OF ${deviceFacts} ON main.devices WHEN NEW.n IS NOT NULL`, entry('devices')),
      ...listedColumns.flatMap(({ table, columns }) => [
        trigger(`${table}_added`, `INSERT ON main.${table}`, userOf('NEW')),
        trigger(`${table}_changed`, `UPDATE OF ${columns} ON main.${table}`, userOf('NEW')),
        trigger(`${table}_removed`, `DELETE ON main.${table}`, userOf('OLD')),
      ]),
    ].join('\n'),
  );
}
