import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { parseSettingsText } from '../../../common/settings/parse-settings-text.ts';
import { writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import { databaseFile } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { appliedSecurity, sameSecurity } from '../../storage/settings/applied-security.ts';

/** What the person last ordered on this PC holds, whatever was in force when the backup was made. */
const orders = `(ns, key) IN (VALUES
  ('work', 'stop'), ('work', 'resumed'), ('computer', 'stop'),
  ('settings.security', 'applied'), ('security', 'last'), ('security', 'changes'))`;
/** Rows that go once they are taken back, or once what they stand for is done: a backup brings none of them back. */
const passing = "ns IN ('security.grants', 'security.sites', 'security.addresses', 'pane.shares', 'telegram-unsent')";
/** The next start ends such a turn as one that was stopped. It would else go on with it, and do once more what it did. */
const endedSince = 'A backup from the middle of this turn was restored, after the turn had ended.';
const ownerColumns = 'owner_user_id, owner_name, owner_linked_at';

/** With the company's last state on this PC attached as `previous`. */
export function keepOrders(db: Database): void {
  db.exec(`
    DELETE FROM main.kv WHERE ${orders} OR ${passing} AND (ns, key) NOT IN (SELECT ns, key FROM previous.kv);
    INSERT INTO main.kv (ns, key, value, updated_at)
      SELECT ns, key, value, updated_at FROM previous.kv WHERE ${orders};
    UPDATE main.kv SET value = kept.value, updated_at = kept.updated_at FROM previous.kv AS kept
      WHERE kept.ns = kv.ns AND kept.key = kv.key AND kv.${passing};
    DELETE FROM main.bridges WHERE id NOT IN (SELECT id FROM previous.bridges)
      AND conversation_id IN (SELECT id FROM previous.conversations);
    UPDATE main.bridges SET (${ownerColumns}) = (${ownerColumns.replace(/\w+/g, 'kept.$&')})
      FROM previous.bridges AS kept WHERE kept.id = bridges.id;`);
  db.run(
    `UPDATE main.runs SET error = ? FROM previous.runs AS kept
      WHERE kept.id = runs.id AND runs.status = 'running' AND kept.ended_at IS NOT NULL`,
    [endedSince],
  );
}

/** The file of the backup would else count as an edit that somebody made past the app. */
export function keepSecuritySettings(copy: string): void {
  const file = join(copy, 'settings.json');
  const parsed = parseSettingsText(attempt(() => readFileSync(file, 'utf8')) ?? '');
  const applied = securityIn(copy);
  if (!applied || !('data' in parsed) || sameSecurity(parsed.data, applied)) return;
  writeFileAtomic(file, `${JSON.stringify({ ...parsed.data, ...applied }, null, 2)}\n`);
}

function securityIn(copy: string) {
  const db = new Database(databaseFile({ data: copy }), { readonly: true });
  try {
    return appliedSecurity(new KvStore(db));
  } finally {
    db.close();
  }
}
