import { expect, test } from 'vitest';
import type { SyncUnitWire } from '../../../common/records/sync-unit.ts';
import { appVersion } from '../../../common/version.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { PlayedNetwork } from '../harness/played-network.test-support.ts';
import { PlayedPc } from '../harness/played-pc.test-support.ts';

/** Two PCs that have met. `send` plays calls of `b` to `a`. */
async function twoPcs() {
  const clock = { time: 1_000_000 };
  const [a, b] = ['a', 'b'].map((name) => new PlayedPc(name, () => clock.time++)) as [PlayedPc, PlayedPc];
  const network = new PlayedNetwork([a, b]);
  await network.meet(a, b);
  const send = (units: unknown[], seen?: number) =>
    a.records.apply({ units, ...(seen && { seen: { '1.2': seen } }) }, a.peer(b));
  return { a, b, network, send };
}

const chat = (v: number, s: object | null = { title: 'Plans' }) =>
  ({
    k: 'conversations',
    id: 'c1',
    v: `1.2.${v}`,
    at: 100 + v,
    s: s && row('c1', { members: [], created_by: 'human', updated_at: 1, ...s }),
  }) as SyncUnitWire;
const line = (v: number, body = 'Hello') =>
  ({
    k: 'messages',
    id: 'm1',
    v: `1.2.${v}`,
    at: 100 + v,
    s: row('m1', { conversation_id: 'c1', body, author_id: 'human', author_kind: 'human' }),
  }) as SyncUnitWire;
const row = (id: string, cells: object) => ({ id, created_at: 1, ...cells });

test('a line whose chat is not here yet is not claimed, and comes again', async () => {
  const { a, send } = await twoPcs();
  const [first, garbage] = [line(11), [{ ...line(12), v: '1.2' }, { ...line(12), at: 1e300 }, 'unit', null]];
  expect(await send([...garbage, first], 15)).toMatchObject({
    failed: [{ k: 'messages', id: 'm1' }],
    seen: { '1.2': 10 },
  });
  expect(await send([chat(9), line(13, 'Hello again')], 15)).toEqual({ seen: expect.objectContaining({ '1.2': 15 }) });
  expect(a.db.all('SELECT body FROM messages')).toEqual([{ body: 'Hello again' }]);

  await send([chat(20, null)]);
  expect(await send([line(21)], 22)).toEqual({ seen: expect.objectContaining({ '1.2': 22 }) });
});

test('nothing is taken from a device that means somebody else by a number', async () => {
  const { a, b, network, send } = await twoPcs();
  const hire = (pc: PlayedPc, ref: string, n: number) =>
    insertRows(pc.db, 'users', { n, ref, kind: 'ai', added_at: n });
  hire(a, '1.1.50', 2);
  const toms = { k: 'users', id: '2', v: '1.2.30', at: 5, s: { n: 2, ref: '1.2.50', kind: 'ai', added_at: 1 } };
  await expect(send([chat(31), toms])).rejects.toThrow('numbers differ');
  expect(a.db.all('SELECT id FROM conversations')).toEqual([]);

  a.start();
  await expect(send([chat(31)])).rejects.toThrow('have to be exchanged first');
  network.join(a);
  hire(b, '1.2.50', 2);
  await network.meet(a, b);
  const refs = ({ db }: PlayedPc) => db.all('SELECT n, ref FROM users');
  expect([refs(a), refs(a).length]).toEqual([refs(b), 3]);
});

test('an older PC that cannot hold all of a record is not told it again and again, but once more after its update', async () => {
  const { a, b, send } = await twoPcs();
  const runs = (version: string) => a.records.services.pcs.store.patch('b', { caps: { version } });
  const call = (v: number, at: number, ...shares: object[]) => {
    const meta = JSON.stringify({ call: { id: 'call_1', pc: 'a', startedAt: 0, lines: [], byPc: shares } });
    return { ...line(v), at, s: { ...line(v).s, kind: 'status', meta } };
  };
  const here = () => ({ ...a.records.units.get('messages', 'm1'), ...a.db.get('SELECT meta FROM messages') });
  const [own, whole] = [expect.stringMatching(/^1\.1\./), expect.stringContaining('"left"')];

  runs('0.3.45');
  await send([chat(9), call(11, 500, { pc: 'a', left: { since: 0, lines: ['m2'] } })]);
  await send([call(12, 510, { pc: 'a' })]);
  expect(here()).toMatchObject({ v: own, at: 511, meta: whole });
  await send([call(13, 512, { pc: 'a' })]);
  a.records.versions.tellNow(a.records, a.peer(b));
  expect(here()).toMatchObject({ v: '1.2.13', at: 512, meta: whole });

  runs(appVersion);
  a.records.versions.tellNow(a.records, a.peer(b));
  expect(here()).toMatchObject({ v: own, at: 513, meta: whole });
});
