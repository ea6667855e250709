import { expect, test } from 'vitest';
import { insertRows } from '../../../../tests/support/insert-rows.ts';
import { SyncRecords } from '../../records/sync-records.ts';
import { syncKinds } from '../sync-kinds.ts';
import { type TestPc, twoPcs } from '../two-pcs.test-support.ts';

test('a PC with an older app keeps what it does not know, passes it on, and takes it up after its update', async () => {
  const { home, laptop, meet, lacking } = await twoPcs();
  const update = async (pc: TestPc, without?: string) => {
    pc.sync.records = new SyncRecords(
      pc,
      syncKinds(pc).filter(({ name }) => name !== without),
    );
    await pc.sync.records.stampRecords();
  };
  await update(laptop, 'knowledge');
  const titles = (pc: TestPc) => pc.db.all('SELECT title FROM knowledge');
  const add = (title: string) => insertRows(home.db, 'knowledge', { id: title, title });
  add('Paris');
  expect(await meet()).toEqual([]);
  add('Rome');
  expect(await meet()).toEqual([]);
  expect(titles(laptop)).toEqual([]);
  home.db.run('DELETE FROM sync_seen');
  const sent = (await lacking(laptop, home)).filter(({ k }) => k === 'knowledge');
  expect(sent.map(({ s }) => s?.title)).toEqual(['Paris', 'Rome']);

  await update(laptop);
  expect(titles(laptop)).toEqual([{ title: 'Paris' }, { title: 'Rome' }]);
});
