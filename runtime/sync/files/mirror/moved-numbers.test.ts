import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { databaseAt } from '../../../../tests/support/database-at.ts';
import { writeFiles } from '../../../../tests/support/folder-files.ts';
import { insertRows } from '../../../../tests/support/insert-rows.ts';
import { memoryLog } from '../../../../tests/support/memory-log.ts';
import type { Services } from '../../../services.ts';
import { KvStore } from '../../../storage/kv-store.ts';
import { ownPcs } from '../harness/own-pcs.test-support.ts';
import { AskToTake } from './ask-to-take.ts';
import type { FileVersion } from './file-version.ts';
import type { Mirror } from './mirror.ts';
import { renumberEdits } from './renumber-edits.ts';

test('what two PCs say of a home project stays with each when they swap numbers, and a file is named as before', () => {
  const db = databaseAt();
  const keys = () => ['sync_units ORDER BY h', 'kv ORDER BY value'].map((from) => db.all(`SELECT key FROM ${from}`));
  for (const [h, key] of Object.entries({ a: '1.1.5@2', b: '1.1.5@3', c: '1.1.5:logo@2' })) {
    insertRows(db, 'sync_units', { kind: 'home', key, v: '1.1.1', src: '1.1', c: 1, h });
    insertRows(db, 'kv', { ns: 'sync.home.word', key, value: h });
  }
  const swap = new Map([
    [2, 3],
    [3, 2],
  ]);
  renumberEdits(db, swap);
  const renamed = ['1.1.5@3', '1.1.5@2', '1.1.5:logo@2'].map((key) => ({ key }));
  expect(keys()).toEqual([renamed, renamed]);
});

test('what was written over in a place is still known by its PC when numbers move', () => {
  const db = databaseAt();
  const kv = new KvStore(db);
  const here = (pc: number, other: number) => ({ here: { vv: { 1: 7 }, by: 1, seenHere: { [pc]: 5, [other]: 6 } } });
  kv.set('sync.files', 'a', here(2, 4), 0);
  renumberEdits(db, new Map([[2, 3]]));
  expect(kv.get('sync.files', 'a')).toEqual(here(3, 4));
});

test('a file that the person says yes to is taken by the numbers that its PCs have by then', async () => {
  const version = (by: number) => ({ sha: 'a', size: 1e9, mtime: 1, vv: { [by]: 1 }, by }) as FileVersion;
  let waits = version(2);
  const take = vi.fn(async () => {});
  const entries = { all: () => [['app.js', { waits }]], get: () => ({ waits }) };
  const mirror = { tree: { entries }, needsYes: () => true, take } as unknown as Mirror;
  const security = {
    check: () => 'ask',
    gate: async () => {
      waits = version(3);
      return { ok: true };
    },
  };
  const numbers = { device: () => undefined };
  const services = { security, clock: { now: () => 1 }, log: memoryLog(), numbers } as unknown as Services;
  await new AskToTake(services).ask({ id: 'apps', capability: 'apps' as never, mirror });
  expect(take).toHaveBeenCalledWith('app.js', version(3), undefined, true);
});

test.each([1, 2])('of %i files that come in while numbers move, none is noted under old ones', async (count) => {
  const { home, laptop, exchange } = await ownPcs();
  const { devices, db, paths, sync } = laptop.services;
  const texts = Array.from({ length: count }, (_, n) => [`pages/${n}.html`, 'Hi']);
  writeFiles(home.services.paths.data, Object.fromEntries(texts));
  const noted = () => new KvStore(db).keys('sync.files', 'pages/');
  const call = vi.spyOn(devices, 'call').mockImplementationOnce((...asked) => {
    call.mockRestore();
    sync.records.renumbered({ devices: [[1, 3]], users: [], ids: [] } as never, Promise.resolve());
    return devices.call(...asked);
  });
  await expect(exchange()).rejects.toThrow('numbers');
  expect([noted(), sync.records.holes.lower({ '1.1': 99 })]).toEqual([[], { '1.1': 99 }]);
  expect(existsSync(join(paths.data, 'pages/0.html'))).toBe(false);

  for (const { id } of [home.peer, laptop.peer]) sync.records.agree({ id });
  await exchange();
  expect(noted()).toHaveLength(count);
});
