import type { JsonObject } from '../../../common/json.ts';
import type { Database } from '../../storage/database.ts';
import type { RecordKind } from '../kinds/sync-kind.ts';

/** The list of users, each entry under its number. */
export function plainUsers(db: Database): RecordKind {
  const read = (n: string): JsonObject | undefined =>
    db.get('SELECT n, ref, kind, added_at FROM users WHERE n = ?', [n]);
  return {
    name: 'users',
    keys: () => db.all('SELECT n FROM users ORDER BY n').map(({ n }) => String(n)),
    read,
    compared: ({ ref }) => ({ ref }),
    has: (n) => read(n) !== undefined,
    write(n, { ref, kind, added_at }) {
      if (read(n)) return undefined;
      const sql = 'INSERT INTO users (n, ref, kind, added_at) VALUES (?, ?, ?, ?)';
      db.run(sql, [n, String(ref), String(kind), Number(added_at)]);
      return undefined;
    },
    drop: () => {},
    emit: () => {},
  };
}
