import { expect, onTestFinished, test } from 'vitest';
import { dayMs } from '../../../common/time/durations.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { addLinkedPc } from '../../calendar/linked-pc.test-support.ts';
import { CompanyIsland } from '../../devices/company/company-island.ts';
import type { Database } from '../../storage/database.ts';
import { startSync } from '../start-sync.ts';

const keyOf = (n: number) => toBase64Url(Buffer.alloc(32, `key ${n} `));

function countRows(db: Database): () => number {
  const all = db.all.bind(db);
  let read = 0;
  db.all = <T>(...query: Parameters<typeof all>) => {
    const rows = all<T>(...query);
    read += rows.length;
    return rows;
  };
  return () => read;
}

/** The owner's PC as it runs, and what their laptop says to it. */
async function homeAndLaptop() {
  const services = await testServices();
  addLinkedPc(services.db, 'dev_laptop0000', { publicKey: keyOf(0), status: 'offline' });
  const island = new CompanyIsland(services, async () => {});
  await island.start();
  onTestFinished(() => island.stop());
  onTestFinished(startSync(services));
  onTestFinished(services.ownership.start());
  const made = (n: number) => ({
    n,
    user: 1,
    kind: 'pc',
    name: `PC ${n}`,
    key: keyOf(n),
    ref: `dev_made${n}`,
    addedAt: 5,
  });
  return {
    services,
    island,
    async lists(count: number): Promise<number> {
      const { users, devices } = services.numbers.lists();
      const more = Array.from({ length: count }, (_, at) => made(100 + at));
      await services.sync.links.numbers.answer('dev_laptop0000', { users, devices: [...devices, ...more] });
      return services.numbers.devices().length - 2;
    },
    /** Of each by itself. */
    async tells(count: number): Promise<number> {
      const { records } = services.sync;
      const device = services.numbers.deviceByRef('dev_laptop0000')?.n ?? 0;
      const units = Array.from({ length: count }, (_, at) => {
        const s = { ...made(5000 + at), commOnly: false };
        return { k: 'devices', id: String(s.n), v: `1.${device}.${5000 + at}`, at: services.clock.now(), s };
      });
      await records.apply({ units }, { id: 'dev_laptop0000', user: 1, device });
      return services.numbers.devices().length - 2;
    },
  };
}

test('a stolen laptop that lists many made-up devices does not have all of them read for each', async () => {
  const { services, lists } = await homeAndLaptop();
  const read = countRows(services.db);
  expect(await lists(200)).toBe(200);
  for (let round = 0; round < 10; round++) await nextRound();
  expect(read()).toBeLessThan(20_000);
});

test('nor does it once they are removed with it', async () => {
  const { services, island, lists } = await homeAndLaptop();
  await lists(480);
  const read = countRows(services.db);
  await island.remove(services.numbers.devices().flatMap(({ ref, n }) => (n === 1 ? [] : ref)));
  expect(services.numbers.devices()).toHaveLength(1);
  expect(read()).toBeLessThan(100_000);
});

test('however often a stolen laptop tells of made-up devices, and in whatever way, few come in a day', async () => {
  const { services, lists, tells } = await homeAndLaptop();
  expect([await lists(450), await tells(100), await lists(700)]).toEqual([450, 500, 500]);
  services.clock.advance(dayMs);
  expect(await lists(700)).toBe(750);
});
