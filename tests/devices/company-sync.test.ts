import { expect, test } from 'vitest';
import { ownPcs } from './two-pcs.ts';

test('two PCs of one person link up for company sync', async () => {
  const pcs = await ownPcs();
  for (const pc of pcs)
    await expect
      .poll(() => pc.withData((db) => db.all("SELECT key FROM kv WHERE ns = 'sync.linked'").length), {
        timeout: 15_000,
      })
      .toBe(1);
  for (const pc of pcs) console.log(pc.withData((db) => db.all('SELECT * FROM sync_seen')));
});
