import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { dayMs } from '../../../common/time/durations.ts';
import { resourcesDir } from '../../../scripts/folders.ts';
import { databaseAt } from '../../../tests/support/database-at.ts';
import { fingerprint } from '../../../tests/support/folder-files.ts';
import { memoryLog } from '../../../tests/support/memory-log.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { accessOfThen } from '../../backup/restore/after-restore.ts';
import { isInGap } from '../../backup/restore/gap-in-records.ts';
import { currentSchema, writeSchemaVersion } from '../../storage/data-file/schema-version.ts';
import { databaseFile, makeDataPaths } from '../../storage/data-paths.ts';
import { Database } from '../../storage/database.ts';
import { KvStore } from '../../storage/kv-store.ts';
import { pruneRepairCopies, putCopyBack } from './put-copy-back.ts';
import { rescueData } from './rescue-data.ts';

test.each(['whole', 'damaged'])(
  'with a copy from before an update in place of %s data, nobody gets access back unseen, and agents hear of the gap',
  async (state) => {
    const data = tempFolder();
    const [live, path] = [databaseFile({ data }), join(data, 'copy.db')];
    const db = databaseAt(undefined, live);
    db.exec(`
      INSERT INTO devices (id, name, kind, role, fingerprint, self, n, user_n) VALUES
        ('home', 'Home', 'pc', 'home', 'a', 1, 1, 1), ('phone', 'Phone', 'phone', 'home', 'b', 0, 2, 1);
      INSERT INTO tokens (id, kind, hash, scope, created_at) VALUES ('phone', 'device', 'phone', '[]', 1);`);
    db.run('VACUUM INTO ?', [path]);
    db.exec(
      "UPDATE devices SET status = 'revoked', revoked_at = 60 WHERE id = 'phone'; UPDATE tokens SET revoked_at = 60",
    );
    db.close();
    if (state === 'damaged') writeFileSync(live, 'no database'.repeat(1000));

    await putCopyBack(data, { path, createdAt: 50, now: 100, log: memoryLog() });
    const restored = new Database(live);
    const kv = new KvStore(restored);
    const open = restored.all('SELECT id FROM tokens WHERE revoked_at IS NULL');
    const inGap = isInGap({ kv, clock: { now: () => 100 } } as never, 70);
    // Only the person knows who was removed since, and is asked.
    expect([open.length, kv.has(...accessOfThen), inGap]).toEqual(
      state === 'whole' ? [0, false, true] : [1, true, true],
    );
    restored.close();
  },
);

test('an older app rescues no data that it does not know, so it can still go back to the newer one', async () => {
  const data = tempFolder();
  const paths = makeDataPaths({ data, resources: resourcesDir });
  const db = databaseAt(undefined, databaseFile({ data }));
  writeSchemaVersion(db, currentSchema + 1);
  db.close();
  const before = fingerprint(data)['ostrel.db'];
  await rescueData(paths, memoryLog());
  expect(fingerprint(data)['ostrel.db']).toBe(before);
});

test('of what repairs have replaced, the last two stay, also after one while the clock was ahead', async () => {
  const data = tempFolder();
  const path = databaseFile({ data });
  databaseAt(undefined, path).close();
  const kept: string[] = [];
  for (const now of [Date.now() + 400 * dayMs, Date.now() - dayMs, Date.now()]) {
    kept.push(await putCopyBack(data, { path, createdAt: 50, now, log: memoryLog() }));
    pruneRepairCopies(data, kept.at(-1)!);
  }
  expect(kept.map((folder) => existsSync(folder))).toEqual([false, true, true]);
});
