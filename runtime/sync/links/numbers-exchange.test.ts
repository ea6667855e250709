import { expect, onTestFinished, test } from 'vitest';
import { toBase64Url } from '../../../machine/encodings.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { addLinkedPc } from '../../calendar/linked-pc.test-support.ts';
import { CompanyIsland } from '../../devices/company/company-island.ts';
import { startSync } from '../start-sync.ts';

const keyOf = (n: number) => toBase64Url(Buffer.alloc(32, `key ${n} `));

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
    async lists(count: number): Promise<number> {
      const { users, devices } = services.numbers.lists();
      const more = Array.from({ length: count }, (_, at) => made(100 + at));
      await services.sync.links.numbers.answer('dev_laptop0000', { users, devices: [...devices, ...more] });
      return services.numbers.devices().length - 2;
    },
  };
}

test('a stolen laptop that lists many made-up devices does not have all of them read for each', async () => {
  const { services, lists } = await homeAndLaptop();
  const { db } = services;
  const all = db.all.bind(db);
  let read = 0;
  db.all = <T>(...query: Parameters<typeof all>) => {
    const rows = all<T>(...query);
    read += rows.length;
    return rows;
  };
  expect(await lists(200)).toBe(200);
  for (let round = 0; round < 10; round++) await nextRound();
  expect(read).toBeLessThan(20_000);
});

test('of a very long list, some devices come later', async () => {
  const { lists } = await homeAndLaptop();
  expect([await lists(700), await lists(700)]).toEqual([500, 700]);
});
